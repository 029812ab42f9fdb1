import { contentOf, hasWords, type LineChange, withChanges } from "./line-changes.ts";
import { mergeLine } from "./merge-line.ts";

/** The place that a line has now: one among the lines of a change. */
interface Move {
  change: LineChange;
  line: string;
}

/**
 * What one has changed in a line that the other has moved is changed at its new place. Answers whether that settles
 * all moves: not where both have changed the same words, or have moved a line apart, or one has deleted it.
 */
export function followMoves(
  before: readonly string[],
  changes: LineChange[],
  otherChanges: LineChange[],
): boolean {
  let isSettled = true;
  const moves = movesIn(before, changes);
  const otherMoves = movesIn(before, otherChanges);
  const replace = ({ change, line }: Move, lines: string[]) => {
    change.lines.splice(change.lines.indexOf(line), 1, ...lines);
  };
  const follow = (index: number, move: Move, others: LineChange[]) => {
    const at = others.findIndex(({ start, end }) => start <= index && index < end);
    const other = others[at];
    if (!other) return;
    const [line = ""] = other.lines;
    const merged = other.isSameLine ? mergeLine(before[index] ?? "", move.line, line) : null;
    if (merged === null) isSettled = false;
    if (!other.isSameLine) return;
    replace(move, merged === null ? [move.line, line] : [merged]);
    others.splice(at, 1);
  };
  for (const [index, move] of moves) {
    const other = otherMoves.get(index);
    if (!other) {
      follow(index, move, otherChanges);
    } else if (move.change.start !== other.change.start || move.change.end !== other.change.end) {
      if (move.line === other.line) replace(other, []);
      isSettled = false;
    }
  }
  for (const [index, move] of otherMoves) if (!moves.has(index)) follow(index, move, changes);
  return isSettled;
}

/** By the lines that have moved. One that is there twice could be either. */
export function movesIn(
  before: readonly string[],
  changes: readonly LineChange[],
): Map<number, Move> {
  const moves = new Map<number, Move>();
  const blocks = changes.filter(({ isSameLine }) => !isSameLine);
  const added = new Map<string, Move | null>();
  for (const change of blocks) {
    for (const line of change.lines) {
      const content = contentOf(line);
      added.set(content, added.has(content) ? null : { change, line });
    }
  }
  if (added.size === 0) return moves;
  const counts = new Map<string, number>();
  for (const content of before.map(contentOf)) counts.set(content, (counts.get(content) ?? 0) + 1);
  for (const { start, end } of blocks) {
    for (let index = start; index < end; index++) {
      const content = contentOf(before[index] ?? "");
      const move = hasWords(content) && counts.get(content) === 1 && added.get(content);
      if (move) moves.set(index, move);
    }
  }
  return moves;
}

/**
 * A line that is added belongs to the one above it that is indented less, and an item to what its list stands below.
 * Where the other has taken that away or has indented it anew, both are one change.
 */
export function keepWithOwner(
  before: readonly string[],
  changes: LineChange[],
  otherChanges: readonly LineChange[],
) {
  const changeOf = (line: number) =>
    otherChanges.find(({ start, end }) => start <= line && line < end);
  const isIndentedAnew = (line: number) => {
    const change = changeOf(line);
    return change?.isSameLine && indentOf(change.lines[0]) !== indentOf(before[line]);
  };
  const isGone = (line: number) => changeOf(line)?.lines.some(hasWords) === false;
  const isAnother = (line: number) => changeOf(line)?.isSameLine === false;
  for (const { start, end, lines, isSameLine } of [...changes]) {
    const added = lines.find(hasWords);
    if (isSameLine || added === undefined) continue;
    const nearest = (from: number, step: number, isMeant = (_line: string) => true) => {
      let line = from;
      while (line in before && !(hasWords(before[line] ?? "") && isMeant(before[line] ?? ""))) {
        line += step;
      }
      return line;
    };
    const below = nearest(end, 1);
    const owner = canHaveOwner(added) ? nearest(start - 1, -1, (line) => isOwner(line, added)) : -1;
    // A heading can get other words.
    const isInside = indentOf(before[owner]) < indentOf(added);
    if (isGone(owner) || isIndentedAnew(owner) || (isInside && isAnother(owner))) {
      widen(before, changes, owner, end);
    } else if (
      isIndentedAnew(below) ||
      (!isItem(added) && isGone(below) && isGone(nearest(start - 1, -1)))
    ) {
      widen(before, changes, start, below + 1);
    }
  }
}

const isItem = (line: string) => /^\s*([-+*]|\d+[.)])\s/.test(line);

export const indentOf = (line = "") => /^[ \t]*/.exec(line)?.[0].length ?? 0;

const canHaveOwner = (line: string) => indentOf(line) > 0 || isItem(line);

function isOwner(line: string, added: string): boolean {
  const [indent, addedIndent] = [indentOf(line), indentOf(added)];
  return indent < addedIndent || (indent === addedIndent && isItem(added) && !isItem(line));
}

/** Makes one change of all that lies there. */
function widen(before: readonly string[], changes: LineChange[], from: number, to: number) {
  const isIn = (change: LineChange) => change.end >= from && change.start <= to;
  const first = changes.findIndex(isIn);
  const inner = changes.filter(isIn);
  const start = Math.min(from, inner[0]?.start ?? from);
  const end = Math.max(to, inner.at(-1)?.end ?? to);
  const lines = withChanges(before, inner, start, end);
  changes.splice(first, inner.length, { start, end, lines, isSameLine: false });
}
