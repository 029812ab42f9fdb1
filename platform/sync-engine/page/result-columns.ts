import type { QueryResult, SqlRow, SqlValue } from "#shared/sync/engine.ts";

/**
 * A result of several rows on its way between worker and page. With the names of its columns in each row, writing and
 * reading the message would take several times as long.
 */
type ResultByColumn = Omit<QueryResult, "rows"> & { columns: Record<string, SqlValue[]> };

export function byColumn(value: unknown): unknown {
  const [first, second] = (value as QueryResult | null | undefined)?.rows ?? [];
  if (!first || !second) return value;
  const { rows, ...rest } = value as QueryResult;
  const columns: Record<string, SqlValue[]> = {};
  for (const name of Object.keys(first)) columns[name] = rows.map((row) => row[name] as SqlValue);
  return { ...rest, columns } satisfies ResultByColumn;
}

export function byRow(value: unknown): unknown {
  if (!(value as ResultByColumn | null | undefined)?.columns) return value;
  const { columns, ...rest } = value as ResultByColumn;
  const named = Object.entries(columns);
  const rows = (named[0]?.[1] ?? []).map((_, index) => {
    const row: SqlRow = {};
    for (const [name, values] of named) row[name] = values[index] as SqlValue;
    return row;
  });
  return { ...rest, rows } satisfies QueryResult;
}
