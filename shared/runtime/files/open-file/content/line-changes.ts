import { computeEditHunks } from "../../../../diff/compute-edit-hunks.ts";

/** Lines that have others in their place. */
export interface LineChange {
  start: number;
  end: number;
  lines: string[];
  /** It is one line, of which most words are still there. */
  isSameLine: boolean;
}

/** So many pairs of lines are compared in some 20 ms, and of long paragraphs in 200. */
const mostPairs = 50_000;

/** What has changed in a text, line by line. */
export function changedLines(before: readonly string[], text: string): LineChange[] {
  const changes = changedRegions(before, text).flatMap((region) => alignLines(before, region));
  return joined(slideDown(before, changes));
}

/**
 * Who moves one line and changes the next has done that in one region, of which the search for equal lines may have
 * kept the wrong ones.
 */
function changedRegions(before: readonly string[], text: string): LineChange[] {
  const regions: LineChange[] = [];
  let pairsLeft = mostPairs;
  let [position, line] = [0, 0];
  const beforeText = `${before.join("\n")}\n`;
  for (const { start, removeCount, insertText } of computeEditHunks(beforeText, `${text}\n`)) {
    const from = line + countLines(beforeText.slice(position, start));
    position = start + removeCount;
    line = from + countLines(beforeText.slice(start, position));
    const lines = insertText.split("\n").slice(0, -1);
    const last = regions.at(-1);
    if (last) {
      const length = last.lines.length + from - last.end + lines.length;
      const pairs = (line - last.start) * length - pairsIn(last);
      if (pairs <= pairsLeft) {
        pairsLeft -= pairs;
        last.lines = [...last.lines, ...before.slice(last.end, from), ...lines];
        last.end = line;
        continue;
      }
    }
    regions.push({ start: from, end: line, lines, isSameLine: false });
  }
  return regions;
}

function pairsIn({ start, end, lines }: LineChange): number {
  return (end - start) * lines.length;
}

function countLines(text: string): number {
  return text.split("\n").length - 1;
}

/** Finds which line has become which. */
function alignLines(before: readonly string[], region: LineChange): LineChange[] {
  const { start, end, lines } = region;
  const [rows, columns] = [end - start, lines.length];
  if (pairsIn(region) === 0 || pairsIn(region) > mostPairs) return [region];
  const older = before.slice(start, end).map(describeLine);
  const newer = lines.map(describeLine);
  const width = columns + 1;
  // How alike the lines from there on can be, at best.
  const best = new Float64Array((rows + 1) * width);
  const likeness = new Float64Array(rows * width);
  for (let row = rows - 1; row >= 0; row--) {
    for (let column = columns - 1; column >= 0; column--) {
      const at = row * width + column;
      const alike = likenessOf(older[row] as Line, newer[column] as Line);
      likeness[at] = alike;
      const paired = alike && alike + (best[at + width + 1] ?? 0);
      best[at] = Math.max(paired, best[at + width] ?? 0, best[at + 1] ?? 0);
    }
  }
  const changes: LineChange[] = [];
  let [row, column] = [0, 0];
  let [from, fromColumn] = [0, 0];
  const endRun = () => {
    if (row === from && column === fromColumn) return;
    const added = lines.slice(fromColumn, column);
    changes.push({ start: start + from, end: start + row, lines: added, isSameLine: false });
  };
  while (row < rows && column < columns) {
    const at = row * width + column;
    const alike = likeness[at] ?? 0;
    if (alike && best[at] === alike + (best[at + width + 1] ?? 0)) {
      endRun();
      const line = lines[column] as string;
      if (line !== before[start + row]) {
        const place = start + row;
        changes.push({ start: place, end: place + 1, lines: [line], isSameLine: true });
      }
      [from, fromColumn] = [++row, ++column];
    } else if (best[at] === best[at + width]) {
      row++;
    } else {
      column++;
    }
  }
  [row, column] = [rows, columns];
  endRun();
  return changes;
}

/** What a part of the text has become. */
export function withChanges(
  before: readonly string[],
  changes: readonly LineChange[],
  from = 0,
  to = before.length,
): string[] {
  const parts: (readonly string[])[] = [];
  let position = from;
  for (const { start, end, lines } of changes) {
    parts.push(before.slice(position, start), lines);
    position = end;
  }
  return [...parts, before.slice(position, to)].flat();
}

interface Line {
  text: string;
  words: string[];
}

/** Without the sign of an item and its box, which say nothing of which one it is. */
export function contentOf(line: string): string {
  return line.replace(/^\s*(?:(?:[-+*]|\d+[.)])\s+)?(?:\[.\]\s)?/, "");
}

/** Words count by how they begin, since most are only corrected; those of scripts without blanks by each sign. */
const wordStarts =
  /\p{N}+|[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]|(?<!\p{L})\p{L}{1,3}/gu;

function describeLine(text: string): Line {
  const words = contentOf(text).match(wordStarts) ?? [];
  // "Room 1" and "Room 2" are not the same.
  return { text, words: [...words, ...words.filter((word) => /^\p{N}/u.test(word))].sort() };
}

/** Zero for two lines of which neither can have become the other. */
function likenessOf(one: Line, other: Line): number {
  const [length, otherLength] = [one.words.length, other.words.length];
  if (one.text === other.text) return length > 0 ? 1.1 : 0.1;
  let common = 0;
  for (let index = 0, otherIndex = 0; index < length && otherIndex < otherLength; ) {
    const [word, otherWord] = [one.words[index] as string, other.words[otherIndex] as string];
    if (word === otherWord) common++;
    if (word <= otherWord) index++;
    if (otherWord <= word) otherIndex++;
  }
  return common * 2 > Math.min(length, otherLength) ? common / Math.max(length, otherLength) : 0;
}

export function hasWords(line: string): boolean {
  return /[\p{L}\p{N}]/u.test(line);
}

/**
 * A paragraph can be added with the empty line above it or with the one below. It is the lower one for everybody,
 * so that two who write at one point are seen to do so.
 */
function slideDown(before: readonly string[], changes: readonly LineChange[]): LineChange[] {
  let limit = before.length;
  return changes
    .toReversed()
    .map((change) => {
      let { start, end } = change;
      const lines = [...change.lines];
      const isInsertion = start === end;
      const canSlide = isInsertion || lines.length === 0;
      while (canSlide && end < limit && before[end] === (isInsertion ? lines[0] : before[start])) {
        if (isInsertion) lines.push(lines.shift() as string);
        start++;
        end++;
      }
      limit = start;
      return { ...change, start, end, lines };
    })
    .reverse();
}

/** Changes that touch are one. Only a line that is gone, or still the same, stands for itself. */
function joined(changes: readonly LineChange[]): LineChange[] {
  const all: LineChange[] = [];
  for (const change of changes) {
    const last = all.at(-1);
    if (last?.end === change.start && !last.isSameLine && !change.isSameLine) {
      last.end = change.end;
      last.lines = [...last.lines, ...change.lines];
    } else {
      all.push(change);
    }
  }
  return all.flatMap((change) => {
    const { start, end, lines } = change;
    if (lines.length > 0) return change;
    return Array.from({ length: end - start }, (_, index) => {
      return { ...change, start: start + index, end: start + index + 1 };
    });
  });
}
