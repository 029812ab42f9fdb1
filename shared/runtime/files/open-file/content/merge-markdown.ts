import {
  cutLines,
  joinBelow,
  joinBoth,
  keepOwn,
  type Merged,
  merge,
  type Settle,
  unlessLost,
} from "./merge-texts.ts";

/**
 * A document with what both have in a place that only a person can settle, `one` above. The lines of both would be one
 * paragraph there.
 */
export function mergeMarkdown(before: string, one: string, other: string): string {
  return mergeDocument(before, one, other, keepParagraphs).text;
}

/** As `mergeOver`, for a document. */
export function mergeMarkdownOver(before: string, own: string, other: string): string {
  return unlessLost(before, own, other, mergeDocument(before, own, other, keepOwn).text);
}

/** As `mergeApart`, for a document. */
export function mergeMarkdownApart(before: string, one: string, other: string): string | null {
  const { text, isApart } = mergeDocument(before, one, other, keepOwn);
  return isApart ? text : null;
}

/** By sentences. Only where a row would get below a head that it wasn't written for, each table counts as one. */
function mergeDocument(before: string, one: string, other: string, settle: Settle): Merged {
  for (const cut of [cutSentences, cutTables]) {
    const merged = mergeParts(before, one, other, settle, cut);
    if (fitsHeads(merged.text, before, one, other)) return merged;
  }
  return { text: settle(one, other), isApart: false };
}

/** Numbers that only count are nobody's words: a new item changes all below it. */
function mergeParts(
  before: string,
  one: string,
  other: string,
  settle: Settle,
  cut: typeof cutLines,
): Merged {
  const merged = merge(before, one, other, settle, cut);
  if (merged.isApart) return merged;
  const uncounted = merge(
    withoutCount(before),
    withoutCount(one),
    withoutCount(other),
    settle,
    cut,
  );
  const text = withCount(uncounted.text);
  // Below a number that doesn't count, none can count on.
  return withoutCount(text) === uncounted.text ? { ...uncounted, text } : merged;
}

/** An item of a list, a row of a table and the like end what stands above them. */
const startOfBlock = /^\s*([-+*]\s|\d+[.)]\s|[#>|]|$)/;

/** A sentence within a paragraph stays there, and a row below its own head. */
const keepParagraphs: Settle = (one, other) => {
  if (rowsIn(one + other).length > 0) return joinBelow(one, other);
  return joinBoth(one, other, (lines) => {
    return startOfBlock.test(lines) || !lines.endsWith("\n") ? lines : `\n${lines}`;
  });
};

/** Behind a word of three letters and a stop: "14. June", "12.50" and "Dr. No" stay whole. */
const nextSentence = /(?=[^\p{Ll}\p{N}\s])(?<=\p{L}{3}[.!?]["'”’)]?\s+|[。！？])/u;

/** Items, cells and headings stay whole. */
function cutSentences(document: string): string[] {
  return cutLines(document).flatMap((line) => {
    const isParagraph = /^[\p{L}"'“„(*_]/u.test(line) && !line.includes("|");
    return isParagraph ? line.split(nextSentence) : line;
  });
}

function cutTables(document: string): string[] {
  const lines = cutLines(document);
  const heads = headsOf(lines);
  const parts: string[] = [];
  for (const [index, line] of lines.entries()) {
    if (heads[index] && heads[index - 1]) parts.push(parts.pop() + line);
    else parts.push(...(heads[index] ? [line] : cutSentences(line)));
  }
  return parts;
}

/** Below the head of a table. Without it, lines with a "|" may be anything. */
const ruler = /^(?=.*\|)(?=.*-)[\s|:-]+$/;

/**
 * The head of the table that each line is in, which says what its cells are; empty outside of tables. Blanks around them
 * only draw its columns, and change with the longest cell.
 */
function headsOf(lines: readonly string[]): string[] {
  let head = "";
  return lines.map((line, index) => {
    if (!line.includes("|")) head = "";
    else if (!head && ruler.test(lines[index + 1] ?? "")) head = line.replace(/\s*\|\s*/g, "|");
    return head;
  });
}

/** The rows of all tables, each with its head. */
function rowsIn(document: string): string[] {
  const lines = document.split("\n");
  return headsOf(lines).flatMap((head, index) => (head ? `${head}\n${lines[index]}` : []));
}

function fitsHeads(merged: string, ...texts: string[]): boolean {
  const known = new Set(texts.flatMap(rowsIn));
  return rowsIn(merged).every((row) => known.has(row));
}

/** Stands for a number that only counts. It is a blank, so that the item is still one. */
const countMark = "\u1680";

const withoutCount = (text: string) =>
  changeNumbers(text, (number, next) => (number === next ? countMark : number));

const withCount = (text: string) =>
  changeNumbers(text, (number, next) => (number === countMark ? next : number));

/** Only in lists that begin with 1: "4. January" and "5. January" are days. */
function changeNumbers(text: string, change: (number: string, next: string) => string): string {
  /** The last number of each open list, by the indent of its items. */
  const open = new Map<number, number>();
  const starts = /^([ \t]*)(?:(\d+|\u1680)(?=[.)]\s)|(?=\S))/gm;
  return text.replace(starts, (start, { length: indent }: string, number?: string) => {
    for (const known of open.keys()) {
      if (known > indent || (known === indent && !number)) open.delete(known);
    }
    if (!number) return start;
    const next = (open.get(indent) ?? 0) + 1;
    const changed = change(number, String(next));
    // To its end, a list that has another number counts none.
    open.set(indent, changed === number ? Number.NaN : next);
    return start.slice(0, indent) + changed;
  });
}
