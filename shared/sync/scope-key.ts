import type { SqlRow } from "./engine.ts";
import { syncedTableSpec } from "./write-catalogue.ts";

/** Null, nothing and the empty text count as missing; 0 does not. */
export function missingFields(row: SqlRow, fields: readonly string[]): string[] {
  return fields.filter((field) => (row[field] ?? "") === "");
}

/** Names the scope that has one row at most in a "scope-upsert" table. */
export function scopeUpsertKey(table: string, row: SqlRow): string {
  const spec = syncedTableSpec(table);
  if (!spec) throw new Error(`Unknown synced table: ${table}`);
  if (spec.conflictMode !== "scope-upsert") throw new Error(`${table} is not scope-upsert`);
  const missing = missingFields(row, spec.scopeKeys);
  if (missing.length > 0) {
    throw new Error(`${table} scope is missing required keys: ${missing.join(", ")}`);
  }
  return `${table}:${spec.scopeKeys.map((key) => JSON.stringify(row[key])).join("|")}`;
}

/**
 * The ids of rows that a store has written for a scope and not read back yet, so that a second write
 * for the same scope concerns the same row.
 */
export class PendingIdReservations {
  private readonly ids = new Map<string, string>();

  get(table: string, row: SqlRow): string | null {
    return this.ids.get(scopeUpsertKey(table, row)) ?? null;
  }

  /** The id that is reserved already wins. */
  reserve(table: string, row: SqlRow, id: string = crypto.randomUUID()): string {
    const key = scopeUpsertKey(table, row);
    const reserved = this.ids.get(key) ?? id;
    this.ids.set(key, reserved);
    return reserved;
  }

  clear(table: string, row: SqlRow) {
    this.ids.delete(scopeUpsertKey(table, row));
  }
}
