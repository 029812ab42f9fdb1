import type { SqlRow, SqlValue } from "../../../sync/engine.ts";

export type { Query } from "../../../sync/queries/sql.ts";

export type OnRows = (rows: SqlRow[]) => void;

/** Runs a delivery as one action on observable state. */
export type Apply = (deliver: () => void) => void;

export interface WatchOptions {
  /** Queries that wait for the database start in this order, lower numbers first. */
  priority?: number;
}

export function sameRows(a: readonly SqlRow[], b: readonly SqlRow[]): boolean {
  return a.length === b.length && a.every((row, index) => sameRow(row, b[index] as SqlRow));
}

/**
 * The rows of a result, with the object of the result before in place of each that has not changed. A
 * value that stands in the row above as well is held once: most columns of a long list repeat theirs.
 */
export function keepSameRows(before: readonly SqlRow[], now: readonly SqlRow[]): SqlRow[] {
  let above: SqlRow | undefined;
  return now.map((row, index) => {
    const known = before[index];
    above = known && sameRow(known, row) ? known : shareValues(row, above);
    return above;
  });
}

function shareValues(row: SqlRow, above: SqlRow | undefined): SqlRow {
  if (!above) return row;
  for (const column of Object.keys(row)) {
    const value = above[column];
    if (typeof value === "string" && row[column] === value) row[column] = value;
  }
  return row;
}

function sameRow(a: SqlRow, b: SqlRow): boolean {
  if (a === b) return true;
  const columns = Object.keys(a);
  return (
    columns.length === Object.keys(b).length &&
    columns.every((column) => column in b && sameValue(a[column], b[column]))
  );
}

function sameValue(a: SqlValue | undefined, b: SqlValue | undefined): boolean {
  if (a instanceof Uint8Array && b instanceof Uint8Array) {
    return a.length === b.length && a.every((byte, index) => byte === b[index]);
  }
  return a === b;
}
