/*
 * Checks how a unified diff becomes hunks of start, removed text and inserted text, measured in
 * the new text.
 */
import { expect, test } from "vitest";
import { parseUnifiedDiffHunks } from "./unified-diff.ts";

const text = "a\nb\nc\nd\n";

// Each line takes two characters, so `d` starts at 6.
test.each([
  [
    "two runs in one hunk",
    "--- x\n+++ x\n@@ -1,4 +1,4 @@ f\n-A\n+a\n b\n c\n+d",
    [
      [0, "A\n", "a\n"],
      [6, "", "d\n"],
    ],
  ],
  [
    "a note on the last line end",
    "@@ -4 +4 @@\n-D\n\\ No newline at end of file\n+d",
    [[6, "D\n", "d\n"]],
  ],
  ["a removal without context", "@@ -3,2 +2,0 @@\n-x\n-", [[4, "x\n\n", ""]]],
  ["the header of another file", "@@ -1 +1 @@\n a\ndiff --git y y\n--- y\n+++ y", []],
  ["no header", "-a\n+b", []],
])("reads %s", (_, diff, expected) => {
  // Both kinds of line end must give the same positions, with each end counted as one character.
  for (const lineEnd of ["\n", "\r\n"]) {
    const hunks = parseUnifiedDiffHunks(
      text.replaceAll("\n", lineEnd),
      diff.replaceAll("\n", lineEnd),
    );
    expect(hunks.map((hunk) => [hunk.start, hunk.removedText ?? "", hunk.insertText])).toEqual(
      expected,
    );
  }
});
