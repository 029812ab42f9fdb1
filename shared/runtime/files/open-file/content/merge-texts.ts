import { computeEditHunks } from "../../../../diff/compute-edit-hunks.ts";
import { applyEdit, editBetween } from "./text-edit.ts";

interface Change {
  start: number;
  end: number;
  insertText: string;
}

/**
 * Makes in one text what two others have changed in `before`. Where both changed the same place, it has the
 * lines of both. Two windows that merge the same texts get the same, whichever each of them calls its own.
 */
export function mergeTexts(before: string, one: string, other: string): string {
  return merge(before, one, other, keepBoth) ?? one;
}

/** The same for a document, in which the lines of both would be one paragraph. */
export function mergeMarkdown(before: string, one: string, other: string): string {
  return merge(before, one, other, (lines, others) => keepBoth(lines, others, asParagraph)) ?? one;
}

/** The same where each has changed other places; null where both changed one, since only a person can settle that. */
export function mergeApart(before: string, one: string, other: string): string | null {
  return merge(before, one, other, () => null);
}

type Settle = (one: string, other: string) => string | null;

function merge(before: string, one: string, other: string, settle: Settle): string | null {
  if (one === other || other === before) return one;
  if (one === before) return other;
  const [first, second] = one < other ? [one, other] : [other, one];
  // So that the last line is one like all others.
  const text = `${before}\n`;
  const changes = changesOf(text, `${first}\n`);
  const otherChanges = changesOf(text, `${second}\n`);
  let merged = "";
  let position = 0;
  for (const { start, end } of changedPlaces([...changes, ...otherChanges])) {
    const isHere = (change: Change) => change.start >= start && change.end <= end;
    const place = text.slice(start, end);
    const parts = [changes, otherChanges].map((all) => {
      return withChanges(text, start, end, all.filter(isHere));
    }) as [string, string];
    const both = mergePlace(place, ...parts, settle);
    if (both === null) return null;
    merged += text.slice(position, start) + both;
    position = end;
  }
  return (merged + text.slice(position)).replace(/\n$/, "");
}

function changesOf(before: string, after: string): Change[] {
  return computeEditHunks(before, after).map(({ start, removeCount, insertText }) => {
    return { start, end: start + removeCount, insertText };
  });
}

/** Changes that overlap or touch are in one place. */
function changedPlaces(changes: Change[]): { start: number; end: number }[] {
  const places: { start: number; end: number }[] = [];
  for (const { start, end } of changes.sort((a, b) => a.start - b.start || a.end - b.end)) {
    const last = places.at(-1);
    if (last && start <= last.end) last.end = Math.max(last.end, end);
    else places.push({ start, end });
  }
  return places;
}

function withChanges(text: string, from: number, to: number, changes: Change[]): string {
  let result = "";
  let position = from;
  for (const { start, end, insertText } of changes) {
    result += text.slice(position, start) + insertText;
    position = end;
  }
  return result + text.slice(position, to);
}

function mergePlace(before: string, one: string, other: string, settle: Settle): string | null {
  if (one === other || other === before) return one;
  if (one === before) return other;
  // A paragraph is one line, in which both may have written.
  const [edit, otherEdit] = [editBetween(before, one), editBetween(before, other)];
  if (edit.start + edit.removeCount < otherEdit.start) {
    return applyEdit(applyEdit(before, otherEdit), edit);
  }
  if (otherEdit.start + otherEdit.removeCount < edit.start) {
    return applyEdit(applyEdit(before, edit), otherEdit);
  }
  return settle(one, other);
}

/** An item of a list, a row of a table and the like end what stands above them. */
const startOfBlock = /^\s*([-+*]\s|\d+[.)]\s|[#>|]|$)/;

function asParagraph(lines: string): string {
  return startOfBlock.test(lines) ? lines : `\n${lines}`;
}

function keepBoth(one: string, other: string, added = (lines: string) => lines): string {
  // Joined again with what has come of them, two texts must not grow.
  if (holds(one, other)) return one;
  if (holds(other, one)) return other;
  const additions = changesOf(one, other).map(({ end, insertText }) => {
    return { start: end, end, insertText: added(insertText) };
  });
  return withChanges(one, 0, one.length, additions);
}

/** Whether a text has all lines of another, or is that one with more written around it. */
function holds(text: string, other: string): boolean {
  if (text.includes(other.replace(/\n$/, ""))) return true;
  const counts = new Map<string, number>();
  for (const line of text.split("\n")) counts.set(line, (counts.get(line) ?? 0) + 1);
  return other.split("\n").every((line) => {
    const count = counts.get(line) ?? 0;
    counts.set(line, count - 1);
    return count > 0;
  });
}
