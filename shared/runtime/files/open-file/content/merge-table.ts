import { joinBelow, mergeApart, mergeOver, mergeTexts } from "./merge-texts.ts";

/** As `mergeMarkdown`, for a file that is one table. */
export function mergeTable(before: string, one: string, other: string): string {
  return haveOneHead(before, one, other) ? mergeTexts(before, one, other) : joinBelow(one, other);
}

/** As `mergeApart`, for a table. */
export function mergeTableApart(before: string, one: string, other: string): string | null {
  return haveOneHead(before, one, other) ? mergeApart(before, one, other) : null;
}

/** As `mergeOver`, for a table. */
export function mergeTableOver(before: string, own: string, other: string): string {
  if (!haveOneHead(before, own, other)) return own;
  const merged = mergeOver(before, own, other);
  return hasRowTwice(merged, before, own, other) ? own : merged;
}

/** Else rows of the one would get below the columns of the other. */
function haveOneHead(before: string, one: string, other: string): boolean {
  return one === before || other === before || headIn(before, one) === headIn(before, other);
}

/**
 * It says what all cells are. Without one, the first row may get others above it, or go, and the columns are still those
 * that they were.
 */
function headIn(before: string, table: string): string {
  const rowsOf = (text: string) => text.trimEnd().split("\n");
  const [older, rows] = [rowsOf(before), rowsOf(table)];
  const [[first = ""], [top = ""]] = [older, rows];
  return older.includes(top) || rows.includes(first) ? first : top;
}

/** Others may have changed rows and moved them. */
function hasRowTwice(merged: string, before: string, own: string, other: string): boolean {
  const [older, mine, theirs] = [before, own, other].map(rowCounts) as [Counts, Counts, Counts];
  return [...rowCounts(merged)].some(([name, count]) => {
    const added = (theirs.get(name) ?? 0) - (older.get(name) ?? 0);
    return count > (mine.get(name) ?? 0) + Math.max(added, 0);
  });
}

type Counts = ReadonlyMap<string, number>;

/** By the first value, which mostly names what a row is about. */
function rowCounts(table: string): Counts {
  const counts = new Map<string, number>();
  for (const [name] of table.matchAll(/^[^,;\t\n]+/gm)) {
    counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  return counts;
}
