import { expect, test } from "vitest";
import { findOccurrences } from "./find-occurrences.ts";
import { type SearchableSegment, searchTextTiers } from "./search-text.ts";

const tiersOf = (segment: SearchableSegment) =>
  searchTextTiers(segment, ({ name, errorText }) => ({
    label: ` Ran ${name} `,
    outcome: errorText ?? "",
  }));

test.each([
  ["**snake_case** and `a*b`", "snake_case and a*b"],
  ["see [the docs](https://example.com) ![alt](a.png)", "see the docs "],
  ["# Title\n\none\ntwo  \nthree", "Title\none two\nthree"],
  ["- [x] done\n  - inner\n- b\n\n> quote", "done\ninner\nb\nquote"],
  ["| a | b |\n|---|---|\n| 1 | |\n| 2 | 3 |", "a b\n1\n2 3"],
  ["```js\nlet a;\n```\nafter", "let a;\nafter"],
  ["<b>raw</b> &amp; \\*", "<b>raw</b> & *"],
])("searches %j as the reader sees it", (text, seen) => {
  expect(tiersOf({ type: "text", content: { text } })).toEqual([{ tier: "always", text: seen }]);
});

test.each<[SearchableSegment, Record<string, string>]>([
  [{ type: "thinking", content: '{"text":"*hm*"}' }, { expanded: "hm" }],
  [{ type: "text", role: "user", content: { text: "# *a* [b\\]](c)" } }, { always: "# *a* b]" }],
  [
    { type: "tool_call", content: { name: "fs", errorText: "*no*" } },
    { always: "Ran fs", expanded: "*no*" },
  ],
  [{ type: "text", content: "{broken" }, {}],
])("sorts %j into its tiers", (segment, texts) => {
  expect(Object.fromEntries(tiersOf(segment).map(({ tier, text }) => [tier, text]))).toEqual(texts);
});

test.each([
  ["aaaA", " aa ", [0, 2]],
  ["İİ a.b axb", "A.B", [3]],
  ["a b", "  ", []],
])("finds in %j the query %j", (text, query, starts) => {
  const { length } = query.trim();
  expect(findOccurrences(text, query)).toEqual(
    starts.map((start) => ({ start, end: start + length })),
  );
});
