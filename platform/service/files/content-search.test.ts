/*
 * Feeds one small file per case to the search and compares the line numbers and snippets of its
 * matches.
 */
import { expect, test } from "vitest";
import { searchContents } from "./content-search.ts";

const file = (text: string) => ({
  containerId: "main",
  path: "a.txt",
  content: new TextEncoder().encode(text),
});
const x = (length: number) => "x".repeat(length);

// A snippet has at most 500 characters: 249 on either side of the two that match, or 498 before
// them at the end of a line.
test.each<[string, string, [number, string][]]>([
  [
    "any letter case",
    "one\r\nÄb äb\r\n\nan äB",
    [
      [2, "Äb äb"],
      [4, "an äB"],
    ],
  ],
  [
    "no more than the limit",
    "äb\näb\näb",
    [
      [1, "äb"],
      [2, "äb"],
    ],
  ],
  ["the middle of a long line", `${x(900)}äb${x(900)}`, [[1, `${x(249)}äb${x(249)}`]]],
  ["its end", `${x(900)}äb`, [[1, `${x(498)}äb`]]],
  ["nothing in what is no text", "\0äb", []],
])("finds %s", async (_, text, lines) => {
  const matches = await searchContents([file(text)], "äb", 2);
  expect(matches.map(({ line, snippet }) => [line, snippet])).toEqual(lines);
});
