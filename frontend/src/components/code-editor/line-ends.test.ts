/*
 * Checks that line ends of mixed kinds survive editing, though the editor's document holds only
 * line feeds.
 */
import { EditorState } from "@codemirror/state";
import { expect, test } from "vitest";
import { LineEnds, withLineFeeds } from "./line-ends.ts";

test.each([
  ["a\nb\n\nc", "a\nb!\n\nc\n"],
  ["a\r\nb\r\n\r\nc", "a\r\nb!\r\n\r\nc\r\n"],
  ["a\r\nb\nc\r\nd\re\r\n", "a\r\nb!\nc\r\nd\re\r\n\r\n"],
  ["a\n\r\nb\r\r\n", "a\n!\r\nb\r\r\n\r\n"],
])("an edit of %j leaves all other line ends as they were", (text, expected) => {
  // The text must come back unchanged before any edit. In the mixed texts the added line end is
  // written as `\r\n`, which is both the most frequent and the last there.
  const lineEnds = LineEnds.of(text);
  const state = EditorState.create({ doc: withLineFeeds(text) });
  expect(lineEnds.write(state.doc)).toBe(text);

  const { changes, newDoc } = state.update({
    changes: [
      { from: state.doc.line(2).to, insert: "!" },
      { from: state.doc.length, insert: "\n" },
    ],
  });
  expect(lineEnds.map(changes).write(newDoc)).toBe(expected);
});

test("a line end that is deleted leaves with its line", () => {
  const text = "a\r\nb\nc\r\nd\r\n";
  const state = EditorState.create({ doc: withLineFeeds(text) });
  // Positions count in the document: 3 is the line feed after `b`.
  const { changes, newDoc } = state.update({ changes: { from: 3, to: 4 } });
  expect(LineEnds.of(text).map(changes).write(newDoc)).toBe("a\r\nbc\r\nd\r\n");
});
