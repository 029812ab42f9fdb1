/*
 * Checks that the mark of added lines follows edits to the document. Each case places one hunk,
 * applies one change and compares the text that the mark then covers, or null once its lines are
 * gone.
 */
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import { hunkMarks, placeHunk, placeHunks } from "./diff-overlay.ts";

const doc = "one\nnew\nnewer\ntwo";
/**
 * The insert has 10 characters from 4 on, so the mark runs from 4 to 13 and leaves out the last
 * line break.
 */
const hunk = { start: 4, removeCount: 0, insertText: "new\nnewer\n", contextBefore: "" };

test.each([
  ["a letter in an added line", { from: 5, insert: "x" }, "nxew\nnewer"],
  ["a line between them", { from: 7, insert: "\nx" }, "new\nx\nnewer"],
  ["a line above", { from: 4, insert: "\n" }, "new\nnewer"],
  ["a line below", { from: 13, insert: "\nx" }, "new\nnewer"],
  ["one of the lines less", { from: 4, to: 8 }, "newer"],
  ["none of them left", { from: 4, to: 14 }, null],
  ["another text in their place", { from: 4, to: 13, insert: "x" }, "x"],
])("the mark of added lines moves with what is typed: %s", (_, changes, marked) => {
  const plain = EditorState.create({ doc, extensions: hunkMarks });
  const placed = placeHunk(plain.doc, { id: "a", hunk }, hunk.start);
  const { state } = plain.update({ effects: placeHunks.of([placed]) });
  const after = state.update({ changes }).state;
  const [{ from, to } = { from: 0, to: null }] = after.field(hunkMarks).hunks;
  expect(to === null ? null : after.sliceDoc(from, to)).toBe(marked);
});
