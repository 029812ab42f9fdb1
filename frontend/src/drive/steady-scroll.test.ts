/*
 * Checks where the list scrolls after rows have come or gone, with a letter for each row, rows 10
 * high and 3 in view.
 */
import { expect, test } from "vitest";
import { steadyScrollTop } from "./steady-scroll.ts";

const list = (keys: string) => Array.from(keys, (key) => ({ key }));
const before = { rows: list("abcdefgh"), count: 3, rowHeight: 10 };

// At 25 the first row in view is "c", index 2. In "1a2bcdefgh" it has index 4, so 25 + 2 * 10 =
// 45.
test.each([
  ["rows that come above push none away", 25, "1a2bcdefgh", 45],
  ["rows that come below change nothing", 25, "abcd12efgh", 25],
  ["the next in view counts when the first has gone", 25, "abdefgh", 15],
  ["what comes first is seen at the top", 0, "1abcdefgh", 0],
  ["other rows begin where these stood", 25, "xyz", 25],
])("%s", (_, scrollTop, after, expected) => {
  expect(steadyScrollTop({ ...before, scrollTop }, list(after))).toBe(expected);
});

test("a folder that closes stays under the pointer", () => {
  // "b" is stuck at the top, and the rest of it is in view with what follows.
  const scrolled = { ...before, scrollTop: 50 };
  // "b" has index 1 and is held 10 below the top: 1 * 10 - 10 = 0.
  expect(steadyScrollTop(scrolled, list("abgh"), { key: "b", at: 10 })).toBe(0);
});
