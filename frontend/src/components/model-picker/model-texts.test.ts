/*
 * Checks with fixed examples how descriptions are stripped of links and marks and how token counts
 * are shortened.
 */
import { expect, test } from "vitest";
import { cleanModelDescription, tokenCountLabel } from "./model-texts.ts";

test.each([
  ["See [the card](https://a.test/x).\nLEARN MORE in the docs", "See the card."],
  ["Use `tools`  at https://a.test now\r\n\n\n Second ", "Use tools at now\n\nSecond"],
  ["You learn more in a day", "You learn more in a day"],
  ["https://a.test", ""],
])("the description %j reads %j", (description, cleaned) => {
  expect(cleanModelDescription(description)).toBe(cleaned);
});

test("context windows are told in short", () => {
  // 1_048_576 is rounded to the nearest 100_000 first, so it reads 1M and not 1.05M.
  const counts = [1_500_000, 2_000_000, 1_048_576, 128_000, 999, 0, null];
  expect(counts.map(tokenCountLabel)).toEqual(["1.5M", "2M", "1M", "128K", "999", null, null]);
});
