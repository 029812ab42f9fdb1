/*
 * Checks that typed text loses its inline Markdown marks while a bare address keeps characters
 * that look like them.
 */
import { beforeAll, expect, test } from "vitest";
import { stripInlineMarkdown } from "./strip-inline-markdown.ts";
import { loadTopLevelDomains } from "./typed-address.ts";

// Without the list, "example.com/__init__.py" would count as chat and lose its underscores.
beforeAll(loadTopLevelDomains);

test.each([
  ["see [Trips](https://a.test/t) **now** __or__ ~~never~~ `x`", "see Trips now or never x"],
  ["**example.com**", "example.com"],
  ["[example.com/a](https://example.com/a)", "example.com/a"],
  ["example.com/__init__.py", "example.com/__init__.py"],
  ["localhost:3000/~~a~~", "localhost:3000/~~a~~"],
  ["2 ** 3 and a_b", "2 ** 3 and a_b"],
])("%j reads %j", (text, plain) => {
  expect(stripInlineMarkdown(text)).toBe(plain);
});
