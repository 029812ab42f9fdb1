import { computeEditHunks } from "../../../../diff/compute-edit-hunks.ts";
import { changedLines, contentOf, hasWords, type LineChange, withChanges } from "./line-changes.ts";
import { mergeLine } from "./merge-line.ts";
import { followMoves, indentOf, keepWithOwner, movesIn } from "./moved-lines.ts";

/**
 * Makes in one text what two others have changed in `before`. Where both changed the same place, it has the
 * lines of both. Two windows that merge the same texts get the same, whichever each of them calls its own.
 */
export function mergeTexts(before: string, one: string, other: string): string {
  return merge(before, one, other, keepBoth) ?? one;
}

/** The same, with a paragraph for the lines of each. */
export function mergeParagraphs(before: string, one: string, other: string): string {
  return merge(before, one, other, (lines, others) => keepBoth(lines, others, asParagraph)) ?? one;
}

/** The same where each has changed other places; null where both changed one, since only a person can settle that. */
export function mergeApart(before: string, one: string, other: string): string | null {
  return merge(before, one, other, null);
}

/** All of `own`, with what the other has added in other places. What the other has deleted or replaced stays as it is. */
export function mergeOver(before: string, own: string, other: string): string {
  const lines = before.split("\n");
  const known = new Set(lines.map(contentOf));
  const changes = changedLines(lines, other);
  // Lines that have only moved would be there twice.
  for (const { change, line } of movesIn(lines, changes).values()) {
    change.lines.splice(change.lines.indexOf(line), 1);
  }
  const additions = changes.filter((change) => {
    const [older, newer] = [lines.slice(change.start, change.end), change.lines];
    if (!keepsWords(older.join("\n"), newer.join("\n"))) return false;
    return change.isSameLine || newer.some((line) => !known.has(contentOf(line)));
  });
  const others = withChanges(lines, additions).join("\n");
  return merge(before, own, others, (one, two) => (own < others ? one : two)) ?? own;
}

function keepsWords(older: string, newer: string): boolean {
  const words = wordsIn(newer);
  let place = 0;
  return wordsIn(older).every((word) => {
    place = words.indexOf(word, place) + 1;
    return place > 0;
  });
}

const wordsIn = (text: string): readonly string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];

/** Makes one text of what both have written in a place. All its lines have an end. */
type Settle = (one: string, other: string) => string;

function merge(before: string, one: string, other: string, settle: Settle | null): string | null {
  if (one === other || other === before) return one;
  if (one === before) return other;
  const lines = before.split("\n");
  const [first, second] = one < other ? [one, other] : [other, one];
  const changes = changedLines(lines, first);
  const otherChanges = changedLines(lines, second);
  const isSettled = followMoves(lines, changes, otherChanges);
  if (!isSettled && !settle) return null;
  keepWithOwner(lines, changes, otherChanges);
  keepWithOwner(lines, otherChanges, changes);

  const merged: LineChange[] = [];
  for (const place of changedPlaces(lines, changes, otherChanges)) {
    const both = mergePlace(lines, place, settle);
    if (both === null) return null;
    merged.push({ ...place, lines: both, isSameLine: false });
  }
  return withChanges(lines, merged).join("\n");
}

interface Place {
  start: number;
  end: number;
  one: LineChange[];
  other: LineChange[];
}

function changedPlaces(
  before: readonly string[],
  changes: readonly LineChange[],
  otherChanges: readonly LineChange[],
): Place[] {
  const all = [
    ...changes.map((change) => ({ change, side: "one", otherSide: "other" }) as const),
    ...otherChanges.map((change) => ({ change, side: "other", otherSide: "one" }) as const),
  ];
  // What is added directly above a line comes before it.
  all.sort(({ change: a }, { change: b }) => a.start - b.start || a.end - b.end);
  const places: Place[] = [];
  for (const { change, side, otherSide } of all) {
    let place = places.at(-1);
    if (!place?.[otherSide].some((other) => isOnePlace(before, change, other))) {
      place = { start: change.start, end: change.end, one: [], other: [] };
      places.push(place);
    }
    place.end = Math.max(place.end, change.end);
    place[side].push(change);
  }
  return places;
}

/** Both have changed the same line, or both have added some at the same point, or even the same one. */
function isOnePlace(before: readonly string[], one: LineChange, other: LineChange): boolean {
  if (one.start < other.end && other.start < one.end) return true;
  if (one.end !== other.start && other.end !== one.start) return false;
  const isSameAdded = one.lines.some((line) => hasWords(line) && other.lines.includes(line));
  return isSameAdded || (addsLines(before, one) && addsLines(before, other));
}

function addsLines(before: readonly string[], change: LineChange): boolean {
  const { start, end, lines, isSameLine } = change;
  if (isSameLine) return false;
  const [older, newer] = [before.slice(start, end).filter(hasWords), lines.filter(hasWords)];
  const isInPlace = older.length >= newer.length && indentOf(older[0]) === indentOf(newer[0]);
  return start === end || (newer.length > 0 && !isInPlace);
}

function mergePlace(
  before: readonly string[],
  place: Place,
  settle: Settle | null,
): string[] | null {
  const { start, end } = place;
  const one = withChanges(before, place.one, start, end);
  const other = withChanges(before, place.other, start, end);
  if (place.one.length === 0) return other;
  if (place.other.length === 0 || textOf(one) === textOf(other)) return one;
  // A paragraph is one line, in which both may have written.
  const isSameLine = place.one[0]?.isSameLine && place.other[0]?.isSameLine;
  const line = isSameLine ? mergeLine(before[start] ?? "", one[0] ?? "", other[0] ?? "") : null;
  if (line !== null) return [line];
  return settle?.(textOf(one), textOf(other)).split("\n").slice(0, -1) ?? null;
}

function textOf(lines: readonly string[]): string {
  return lines.map((line) => `${line}\n`).join("");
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
  let result = "";
  let position = 0;
  for (const { start, removeCount, insertText } of computeEditHunks(one, other)) {
    const end = start + removeCount;
    result += one.slice(position, end) + added(insertText);
    position = end;
  }
  return result + one.slice(position);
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
