/*
 * Checks the line counts, the shortened context and the badges of file edits, with hunks given
 * both as lists and as JSON text.
 */
import { expect, test } from "vitest";
import { diffLinesFromHunks, fileEditBadge, fileEditLineStats } from "./file-edit-lines.ts";

const change = { removedText: "old\n", insertText: "new\n" };

// In the second row "new" adds one line and "a\n\nb" three, blank line included, which makes 4.
// Broken JSON gives null, but a hunk without usable text gives zeros, because the list is not
// empty.
test.each([
  ["edit", null, [change], { added: 1, removed: 1 }],
  ["edit", null, JSON.stringify([change, { insertText: "a\n\nb" }]), { added: 4, removed: 1 }],
  ["create", "a\nb\n", null, { added: 2, removed: 0 }],
  ["delete", null, [change], null],
  ["edit", null, "[{", null],
  ["edit", null, [null, { insertText: 7 }], { added: 0, removed: 0 }],
])("counts the lines of a file edit (%#)", (editType, content, hunks, expected) => {
  expect(fileEditLineStats(editType, content, hunks)).toEqual(expected);
});

test("shows three lines around a change, and counts the others", () => {
  const context = "1\n2\n3\n4\n5\n";
  const lines = diffLinesFromHunks("edit", [
    { ...change, contextBefore: context, contextAfter: context },
  ]);
  const sketch = lines?.map(({ text, hiddenCount }) => (hiddenCount ? `[${hiddenCount}]` : text));
  expect(sketch?.join(" ")).toBe("[2] 3 4 5 old new 1 2 3 [2]");
});

test("gives no badge to an edit that runs or has failed", () => {
  const stats = { added: 2, removed: 1 };
  // The one removed line in `stats` is dropped, since a new file has nothing to remove.
  expect(fileEditBadge("create", false, false, stats)).toEqual({
    badge: "new",
    added: 2,
    removed: 0,
  });
  expect(fileEditBadge("edit", false, true, stats)).toBeNull();
  expect(fileEditBadge("edit", true, false, stats, true)).toBeNull();
});
