import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";

export interface PlacedRow {
  row: DriveFlatRow;
  index: number;
  /** Its children stand before this index, as far as they are drawn. Without any it is the next one. */
  end: number;
}

type Rows = readonly Pick<DriveFlatRow, "depth">[];

/**
 * The rows from `start` up to before `end`, after the open folders above them in which they lie. The one that
 * is dragged stays too: the browser tells the end of a drag only to an element that is still there.
 */
export function rowsToDraw(
  rows: readonly DriveFlatRow[],
  start: number,
  end: number,
  draggedKey?: string,
): PlacedRow[] {
  const last = Math.min(end, rows.length);
  const indexes = foldersAround(rows, start);
  for (let index = start; index < last; index++) indexes.push(index);
  const placed = indexes.map((index) => ({
    row: rows[index] as DriveFlatRow,
    index,
    end: endOfFolder(rows, index, Math.max(start, index + 1), last),
  }));
  const dragged = draggedKey ? rows.findIndex(({ key }) => key === draggedKey) : -1;
  if (dragged < 0 || indexes.includes(dragged)) return placed;
  return [...placed, { row: rows[dragged] as DriveFlatRow, index: dragged, end: dragged + 1 }];
}

/** The outermost first. */
function foldersAround(rows: Rows, start: number): number[] {
  const indexes: number[] = [];
  let depth = rows[start]?.depth ?? 0;
  for (let index = start - 1; depth > 0; index--) {
    const above = rows[index]?.depth ?? 0;
    if (above < depth) {
      indexes.unshift(index);
      depth = above;
    }
  }
  return indexes;
}

function endOfFolder(rows: Rows, folder: number, from: number, last: number): number {
  const depth = rows[folder]?.depth ?? 0;
  let end = from;
  while (end < last && (rows[end]?.depth ?? 0) > depth) end++;
  return end;
}
