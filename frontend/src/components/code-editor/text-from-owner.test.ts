/*
 * Checks that a text from outside is merged by small changes, so that the caret stays at its word,
 * and where the caret goes when selected words vanish. In the cases `|` stands for the caret.
 */
import { EditorState } from "@codemirror/state";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { changesBetween, selectionAfter } from "./text-from-owner.ts";

// On a busy machine the search for differences would run out of time.
beforeAll(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterAll(() => void vi.useRealTimers());

// The two thumbs share the first half of their surrogate pairs, so a comparison by code units
// could cut one in two.
test.each([
  ["one\ntwo|\nthree", "zero\none\n  two;\n\nthree!", "zero\none\n  two|;\n\nthree!"],
  ["if (a) {\nb(c|);\n}\n", "b(c);\n", "b(c|);\n"],
  ["|", "new\ntext", "|new\ntext"],
  ["gone|", "", "|"],
  ["é👍|👎", "è👍👎👎", "è👍|👎👎"],
])("in %j a text from outside leaves the caret at its word", (before, after, expected) => {
  const state = EditorState.create({
    doc: before.replace("|", ""),
    selection: { anchor: before.indexOf("|") },
  });
  const { newDoc, newSelection } = state.update({
    changes: changesBetween(state.doc.toString(), after),
  });
  const { head } = newSelection.main;
  expect(`${newDoc.sliceString(0, head)}|${newDoc.sliceString(head)}`).toBe(expected);
});

test("who had selected words that are gone goes on behind what has come for them", () => {
  const state = EditorState.create({ doc: "one two three", selection: { anchor: 4, head: 7 } });
  const changes = state.changes({ from: 0, to: state.doc.length, insert: "others" });
  // Mapped through the change, the selection would run from 6 back to 0. `selectionAfter` gives a
  // caret at 6 instead.
  const { state: next } = state.update({ changes, selection: selectionAfter(state, changes) });
  expect(next.update(next.replaceSelection("!")).newDoc.toString()).toBe("others!");
});
