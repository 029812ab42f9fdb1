/*
 * Checks which changes the filter lets through around one placed hunk. A null in a case means that
 * the change is refused and the document stays as it was.
 */
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import { hunkMarks, placeHunk, placeHunks } from "./diff-overlay.ts";
import { editProtection } from "./edit-protection.ts";

const doc = "one\nnew\nnewer\ntwo";
const hunk = { start: 4, removeCount: 0, insertText: "new\nnewer\n", contextBefore: "" };

// The mark covers 4 to 13. A bare "x" at either end would join an added line and is refused, while
// "\n" at 4 or "\nx" at 13 leaves those lines whole and passes.
test.each([
  ["a letter into an added line", { from: 5, insert: "x" }, null],
  ["a letter at its start", { from: 4, insert: "x" }, null],
  ["a letter at its end", { from: 13, insert: "x" }, null],
  ["the line break that ends it", { from: 13, to: 14 }, null],
  ["everything", { from: 0, to: doc.length }, null],
  ["a line above", { from: 4, insert: "\n" }, "one\n\nnew\nnewer\ntwo"],
  ["a line below", { from: 13, insert: "\nx" }, "one\nnew\nnewer\nx\ntwo"],
  ["the line above", { from: 0, to: 4 }, "new\nnewer\ntwo"],
  ["the line below", { from: 13, to: 17 }, "one\nnew\nnewer"],
  ["a letter into another line", { from: 14, insert: "x" }, "one\nnew\nnewer\nxtwo"],
])("the lines that the agent has added stay whole: %s", (_, changes, expected) => {
  const plain = EditorState.create({ doc, extensions: [hunkMarks, editProtection] });
  const placed = placeHunk(plain.doc, { id: "a", hunk }, hunk.start);
  const { state } = plain.update({ effects: placeHunks.of([placed]) });
  expect(state.update({ changes }).newDoc.toString()).toBe(expected ?? doc);
});
