import {
  Annotation,
  type ChangeSet,
  type ChangeSpec,
  type EditorState,
  Transaction,
} from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { diffArrays } from "diff";
import { computeEditHunks } from "#shared/diff/compute-edit-hunks.ts";
import { withLineFeeds } from "./line-ends.ts";

/** Where more than this differs, the whole part is replaced. */
const comparedCharacters = 100_000;
const searchLimits = { timeout: 15, maxEditLength: 1000 };

const fromOwner = Annotation.define<true>();

export function isFromOwner(transaction: Transaction): boolean {
  return transaction.annotation(fromOwner) === true;
}

/** Replaces only what differs, so that the caret, the place and what can be undone stay. */
export function takeText(view: EditorView, text: string) {
  const { state } = view;
  const changes = state.changes(changesBetween(state.doc.toString(), withLineFeeds(text)));
  if (changes.empty) return;
  view.dispatch({
    changes,
    selection: selectionAfter(state, changes),
    effects: view.scrollSnapshot().map(changes),
    annotations: [fromOwner.of(true), Transaction.addToHistory.of(false)],
  });
}

/** Of selected words that are gone, the selection would end before it begins, and take no letter any more. */
export function selectionAfter({ selection }: EditorState, changes: ChangeSet) {
  const { from, to } = selection.main.map(changes);
  return from > to ? { anchor: from } : undefined;
}

/** Whole lines are compared first, and then the words of those that differ. */
export function changesBetween(before: string, after: string): readonly ChangeSpec[] {
  return computeEditHunks(before, after).flatMap<ChangeSpec>((hunk) => {
    const { start, removedText = "", insertText } = hunk;
    const isLong = removedText.length + insertText.length > comparedCharacters;
    const runs = !isLong && diffArrays(wordsOf(removedText), wordsOf(insertText), searchLimits);
    if (!runs) return { from: start, to: start + removedText.length, insert: insertText };
    let position = start;
    return runs.flatMap(({ value, added, removed }) => {
      const text = value.join("");
      if (added) return { from: position, insert: text };
      const from = position;
      position += text.length;
      return removed ? { from, to: position } : [];
    });
  });
}

/** Each sign that is no letter counts as a word. */
function wordsOf(text: string): string[] {
  return text.match(/[\p{L}\p{N}_]+|./gsu) ?? [];
}
