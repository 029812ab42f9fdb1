import {
  cutLines,
  joinBoth,
  keepOwn,
  type Merged,
  merge,
  type Settle,
  unlessLost,
} from "./merge-texts.ts";

/** As `mergeTexts`, for a document. The lines of both would be one paragraph there. */
export function mergeMarkdown(before: string, one: string, other: string): string {
  const [first, second] = one < other ? [one, other] : [other, one];
  return mergeDocument(before, first, second, keepParagraphs).text;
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

/** By sentences. Numbers that only count are nobody's words: a new item changes all below it. */
function mergeDocument(before: string, one: string, other: string, settle: Settle): Merged {
  const merged = merge(before, one, other, settle, cutSentences);
  if (merged.isApart) return merged;
  const uncounted = merge(
    withoutCount(before),
    withoutCount(one),
    withoutCount(other),
    settle,
    cutSentences,
  );
  const text = withCount(uncounted.text);
  // Below a number that doesn't count, none can count on.
  return withoutCount(text) === uncounted.text ? { ...uncounted, text } : merged;
}

/** An item of a list, a row of a table and the like end what stands above them. */
const startOfBlock = /^\s*([-+*]\s|\d+[.)]\s|[#>|]|$)/;

/** A sentence within a paragraph stays there. */
const keepParagraphs: Settle = (one, other) =>
  joinBoth(one, other, (lines) => {
    return startOfBlock.test(lines) || !lines.endsWith("\n") ? lines : `\n${lines}`;
  });

/** Behind a word of three letters and a stop: "14. June", "12.50" and "Dr. No" stay whole. */
const nextSentence = /(?=[^\p{Ll}\p{N}\s])(?<=\p{L}{3}[.!?]["'”’)]?\s+|[。！？])/u;

/** Items, cells and headings stay whole. */
function cutSentences(document: string): string[] {
  return cutLines(document).flatMap((line) => {
    const isParagraph = /^[\p{L}"'“„(*_]/u.test(line) && !line.includes("|");
    return isParagraph ? line.split(nextSentence) : line;
  });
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
