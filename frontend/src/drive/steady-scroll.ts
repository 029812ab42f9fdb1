interface Row {
  key: string;
}

export interface HeldRow extends Row {
  /** Its distance from the top of the view. */
  at: number;
}

interface ScrolledRows {
  rows: readonly Row[];
  scrollTop: number;
  /** How many are in view. */
  count: number;
  rowHeight: number;
}

/**
 * Where to scroll when rows have come or gone, so that the first of those in view that is still there stays
 * in its place. `held` goes before these.
 */
export function steadyScrollTop(
  { rows, scrollTop, count, rowHeight }: ScrolledRows,
  next: readonly Row[],
  held?: HeldRow,
): number {
  const heldIndex = held ? next.findIndex(({ key }) => key === held.key) : -1;
  if (held && heldIndex >= 0) return heldIndex * rowHeight - held.at;
  // At the very top, what comes first is to be seen.
  if (scrollTop <= 0) return scrollTop;
  const first = Math.floor(scrollTop / rowHeight);
  for (let index = first; index < Math.min(first + count, rows.length); index++) {
    const shift = indexNear(next, (rows[index] as Row).key, index) - index;
    if (!Number.isNaN(shift)) return scrollTop + shift * rowHeight;
  }
  return scrollTop;
}

/** Most rows stay close to their place, and there may be thousands. NaN when there is no such row. */
function indexNear(rows: readonly Row[], key: string, near: number): number {
  for (let distance = 0; distance <= Math.max(near, rows.length - near); distance++) {
    if (rows[near - distance]?.key === key) return near - distance;
    if (rows[near + distance]?.key === key) return near + distance;
  }
  return Number.NaN;
}
