import { type ChangeSet, EditorState, type Text } from "@codemirror/state";
import { hunkMarks } from "./diff-overlay.ts";
import { isFromOwner } from "./text-from-owner.ts";

/** Refuses to change the lines that the agent has added. What the file has got from elsewhere still comes. */
export const editProtection = EditorState.changeFilter.of((transaction) => {
  if (isFromOwner(transaction)) return true;
  const { changes, startState } = transaction;
  return startState
    .field(hunkMarks)
    .hunks.every(({ from, to }) => to === null || leavesLines(changes, startState.doc, from, to));
});

/** Others may come and go on both sides, as long as they are whole. */
function leavesLines(changes: ChangeSet, doc: Text, from: number, to: number): boolean {
  let areLeft = true;
  changes.iterChanges((start, end, _newStart, _newEnd, inserted) => {
    const isAbove = end < from || (end === from && endsLine(doc, start, inserted));
    const isBelow = start > to || (start === to && beginsLine(doc, end, inserted));
    areLeft &&= isAbove || isBelow;
  });
  return areLeft;
}

function endsLine(doc: Text, start: number, inserted: Text): boolean {
  if (inserted.length === 0) return doc.lineAt(start).from === start;
  return inserted.line(inserted.lines).length === 0;
}

function beginsLine(doc: Text, end: number, inserted: Text): boolean {
  if (inserted.length === 0) return doc.lineAt(end).to === end;
  return inserted.line(1).length === 0;
}
