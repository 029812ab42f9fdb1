import { diffArrays } from "diff";

export interface Edit {
  start: number;
  end: number;
  insert: string;
}

interface Word {
  text: string;
  start: number;
  end: number;
}

/** Beyond this, two texts count as wholly different, before a key has to wait for the search. */
const searchLimits = { maxEditLength: 1000 };
/** Between two words. */
const signLimits = { maxEditLength: 100 };

/**
 * Makes the changes between `before` and `after` in another form of `before`, which has `allDifferences` to it. What
 * is sure to fit comes last: each further text keeps less of the form around the changes, and the last one is `after`.
 */
export function* mergeText(
  before: string,
  after: string,
  allDifferences: readonly Edit[],
): Iterable<string> {
  const changes = editsBetween(before, after);
  const textsOf = ({ start, end, insert }: Edit) => before.slice(start, end) + insert;
  // Items that count on have new numbers, next to which everything can stay.
  const others = changes.filter((change) => /\D/.test(textsOf(change)));
  const distance = (edit: Edit, from: readonly Edit[]) =>
    Math.min(...from.map((change) => Math.max(change.start - edit.end, edit.start - change.end)));
  const differences = allDifferences
    .filter((edit) => distance(edit, changes) >= 0)
    .map((edit) => ({ edit, distance: distance(edit, others) }))
    .sort((a, b) => a.distance - b.distance)
    .map(({ edit }) => edit);
  const isBlank = (edit: Edit) => !textsOf(edit).trim();
  const blanks = differences.filter(isBlank);
  const signs = differences.filter((edit) => !isBlank(edit));
  const merged = (...kept: Edit[][]) => applyEdits(before, [...kept.flat(), ...changes]);
  yield merged(signs, blanks);
  // Words at the end of a cell have its blanks behind them, and those of a heading the line below it.
  yield applyEdits(before, [...changes.map((edit) => atWordEnd(before, edit)), ...differences]);
  // An item inside another one depends on the blanks of that.
  yield merged(
    signs,
    blanks.filter((edit) => textsOf(edit).includes("\n")),
  );
  for (let given = 1; given < differences.length; given *= 2) {
    // Lines can end anywhere, so those ends are rarely to blame.
    if (given < 2 * signs.length) yield merged(signs.slice(given), blanks);
    yield merged(differences.slice(given));
    if (given !== 2) continue;
    // Marks begin and end in one paragraph, which is a line of ours.
    const isElsewhere = (edit: Edit) => !others.some((change) => isInLine(before, edit, change));
    yield merged(signs.filter(isElsewhere), blanks);
    yield merged(differences.filter(isElsewhere));
  }
  yield after;
}

/** What is added behind the blank after a word may as well stand before it. */
function atWordEnd(text: string, edit: Edit): Edit {
  const { start, end, insert } = edit;
  if (start < end || text[start - 1] !== " " || !/^\S.* $/s.test(insert)) return edit;
  return { start: start - 1, end: end - 1, insert: ` ${insert.slice(0, -1)}` };
}

function isInLine(text: string, edit: Edit, change: Edit): boolean {
  const [first, second] = edit.start < change.start ? [edit, change] : [change, edit];
  return !text.slice(first.end, second.start).includes("\n");
}

function applyEdits(text: string, edits: Edit[]): string {
  let result = "";
  let position = 0;
  for (const { start, end, insert } of edits.sort((a, b) => a.start - b.start || a.end - b.end)) {
    result += text.slice(position, start) + insert;
    position = end;
  }
  return result + text.slice(position);
}

/** The words of a long text are mostly the same, and what stands between two of them is short. */
export function editsBetween(before: string, after: string): Edit[] {
  if (before === after) return [];
  const edits: Edit[] = [];
  let [position, other] = [0, 0];
  const compareUpTo = (end: number, otherEnd: number) => {
    const [older, newer] = [before.slice(position, end), after.slice(other, otherEnd)];
    for (const edit of editsOfSigns(older, newer)) {
      edits.push({ ...edit, start: edit.start + position, end: edit.end + position });
    }
  };
  for (const [word, same] of sameWords(wordsOf(before), wordsOf(after))) {
    compareUpTo(word.start, same.start);
    [position, other] = [word.end, same.end];
  }
  compareUpTo(before.length, after.length);
  return edits;
}

function wordsOf(text: string): Word[] {
  return Array.from(text.matchAll(/[\p{L}\p{N}]+/gu), ({ 0: word, index }) => ({
    text: word,
    start: index,
    end: index + word.length,
  }));
}

/** Pairs of words that are in both texts, in their order. */
function* sameWords(before: readonly Word[], after: readonly Word[]): Iterable<[Word, Word]> {
  const isSame = (one?: Word, other?: Word) => one?.text === other?.text;
  const { head, tail } = sameEnds(before, after, isSame);
  const pairs = function* (from: number, to: number, count: number): Iterable<[Word, Word]> {
    for (let index = 0; index < count; index++) {
      yield [before[from + index] as Word, after[to + index] as Word];
    }
  };
  yield* pairs(0, 0, head);
  const [older, newer] = [before, after].map((words) => words.slice(head, words.length - tail));
  const options = { ...searchLimits, comparator: isSame };
  let [from, to] = [head, head];
  for (const { value, added, removed } of diffArrays(older ?? [], newer ?? [], options) ?? []) {
    if (!added && !removed) yield* pairs(from, to, value.length);
    if (!added) from += value.length;
    if (!removed) to += value.length;
  }
  yield* pairs(before.length - tail, after.length - tail, tail);
}

function editsOfSigns(before: string, after: string): Edit[] {
  if (before === after) return [];
  const piecesOf = (text: string): string[] => text.match(/[\p{L}\p{N}]+|(.)\1*/gsu) ?? [];
  const [older, newer] = [piecesOf(before), piecesOf(after)];
  const { head, tail } = sameEnds(older, newer, (one, other) => one === other);
  const lengthOf = (pieces: readonly string[]) => pieces.join("").length;
  const edits: Edit[] = [];
  let position = lengthOf(older.slice(0, head));
  const [left, right] = [older, newer].map((pieces) => pieces.slice(head, pieces.length - tail));
  const runs = diffArrays(left ?? [], right ?? [], signLimits);
  if (!runs) {
    const end = before.length - lengthOf(older.slice(older.length - tail));
    return [{ start: position, end, insert: (right ?? []).join("") }];
  }
  for (const { value, added, removed } of runs) {
    const text = value.join("");
    const last = edits.at(-1);
    const edit = last?.end === position ? last : { start: position, end: position, insert: "" };
    if (!added) position += text.length;
    if (!added && !removed) continue;
    if (edit !== last) edits.push(edit);
    if (added) edit.insert += text;
    else edit.end = position;
  }
  return edits;
}

function sameEnds<T>(
  before: readonly T[],
  after: readonly T[],
  isSame: (one?: T, other?: T) => boolean,
) {
  const most = Math.min(before.length, after.length);
  let head = 0;
  while (head < most && isSame(before[head], after[head])) head++;
  let tail = 0;
  while (tail < most - head && isSame(before.at(-1 - tail), after.at(-1 - tail))) tail++;
  return { head, tail };
}
