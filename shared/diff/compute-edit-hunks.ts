import { diffArrays } from "diff";
import type { EditHunk } from "./edit-hunk.ts";

export const HUNK_CONTEXT_LINES = 3;

/** With cutting the texts into lines, the search stays within a task of 50 ms. */
const searchLimits = { timeout: 15, maxEditLength: 4_000 };
/** So few take some milliseconds at most. They need no limit, by which a busy computer would find less than another. */
const alwaysSearchedLines = 1_000;
/** Cutting more than this into lines would use up the time before the search has begun. */
const maxComparedLines = 20_000;

interface Run {
  value: string;
  added?: boolean;
  removed?: boolean;
}

/** By lines. Where that takes too long, all from the first to the last changed line is one change. */
export function computeEditHunks(before: string, after: string): EditHunk[] {
  if (before === after) return [];
  const hunks: EditHunk[] = [];
  let position = 0;
  let unchanged = "";
  for (const { value, added, removed } of lineRuns(before, after)) {
    if (!value) continue;
    let hunk = hunks.at(-1);
    if (!added && !removed) {
      unchanged += value;
      position += value.length;
      continue;
    }
    if (!hunk || unchanged) {
      if (hunk) hunk.contextAfter = firstLines(unchanged);
      hunk = {
        start: position,
        removeCount: 0,
        insertText: "",
        contextBefore: lastLines(unchanged),
      };
      hunks.push(hunk);
      unchanged = "";
    }
    if (added) {
      hunk.insertText += value;
    } else {
      hunk.removedText = (hunk.removedText ?? "") + value;
      hunk.removeCount += value.length;
      position += value.length;
    }
  }
  const last = hunks.at(-1);
  if (last && unchanged) last.contextAfter = firstLines(unchanged);
  return hunks;
}

/** The equal lines at both ends are set aside first, so that a small edit of any file is quick. */
function lineRuns(before: string, after: string): Run[] {
  const head = equalHeadLength(before, after);
  const tail = equalTailLength(before.slice(head), after.slice(head));
  const older = before.slice(head, before.length - tail);
  const newer = after.slice(head, after.length - tail);
  const middle = searchRuns(older, newer) ?? [
    { value: older, removed: true },
    { value: newer, added: true },
  ];
  return [
    { value: before.slice(0, head) },
    ...middle,
    { value: before.slice(before.length - tail) },
  ];
}

/** Nothing where that would take too long. The library's own cutting into lines is many times slower. */
function searchRuns(older: string, newer: string): Run[] | undefined {
  const olderLines = linesOf(older);
  const newerLines = olderLines && linesOf(newer);
  if (!olderLines?.length || !newerLines?.length) return undefined;
  const runs = compareLines(olderLines, newerLines);
  return runs?.map((run) => ({ ...run, value: run.value.join("") }));
}

/** Undefined where that would take too long. */
export function compareLines(older: string[], newer: string[]) {
  const isQuick = older.length + newer.length <= alwaysSearchedLines;
  const timeout = isQuick ? Infinity : searchLimits.timeout;
  return diffArrays(older, newer, { ...searchLimits, timeout });
}

/** Each with its line feed; null for too many. */
function linesOf(text: string): string[] | null {
  const lines: string[] = [];
  for (let start = 0; start < text.length; ) {
    if (lines.length === maxComparedLines) return null;
    const end = text.indexOf("\n", start) + 1 || text.length;
    lines.push(text.slice(start, end));
    start = end;
  }
  return lines;
}

function equalHeadLength(a: string, b: string): number {
  let length = 0;
  for (let index = 0; index < a.length && a[index] === b[index]; index++) {
    if (a[index] === "\n") length = index + 1;
  }
  return length;
}

function equalTailLength(a: string, b: string): number {
  const beginsLine = (text: string, length: number) =>
    (text[text.length - length - 1] ?? "\n") === "\n";
  let length = 0;
  while (length < a.length && a.at(-length - 1) === b.at(-length - 1)) length++;
  while (length > 0 && !(beginsLine(a, length) && beginsLine(b, length))) length--;
  return length;
}

function firstLines(text: string): string {
  return text.split("\n", HUNK_CONTEXT_LINES).join("\n");
}

function lastLines(text: string): string {
  let cut = text.length;
  for (let count = 0; count < HUNK_CONTEXT_LINES && cut >= 0; count++) {
    cut = cut === 0 ? -1 : text.lastIndexOf("\n", cut - 1);
  }
  return text.slice(cut + 1);
}
