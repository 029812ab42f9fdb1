import type { SqlRow, SqlValue } from "../../sync/engine.ts";

export type { Query } from "../../sync/queries/sql.ts";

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

function sameRow(a: SqlRow, b: SqlRow): boolean {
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
