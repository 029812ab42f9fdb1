import type { QueryResult, SqlRow } from "../../../sync/engine.ts";
import { missingFields } from "../../../sync/scope-key.ts";
import { syncedTableSpec } from "../../../sync/write-catalogue.ts";
import type { AppRuntime } from "../../app-runtime.ts";

type DbHolder = Pick<AppRuntime, "db">;

/** Creates a row that the service will accept: one that lacks a required field is refused here. */
export async function insertSyncedRow(
  { db }: DbHolder,
  table: string,
  row: SqlRow,
): Promise<QueryResult> {
  const spec = syncedTableSpec(table);
  if (!spec) throw new Error(`Unknown synced table: ${table}`);
  const missing = missingFields(row, spec.requiredPutFields);
  if (missing.length > 0) {
    throw new Error(`${table} insert is missing required fields: ${missing.join(", ")}`);
  }
  return db.insert(table, row);
}

/** Changes a row, or creates it when it does not exist. */
export async function upsertSyncedRow(
  runtime: DbHolder,
  table: string,
  id: string,
  updateFields: SqlRow,
  insertFields: SqlRow,
): Promise<void> {
  const { rowsAffected } = await runtime.db.update(table, updateFields, "id = ?", [id]);
  if (rowsAffected > 0) return;
  const [existing] = await runtime.db.getAll(`SELECT id FROM ${table} WHERE id = ? LIMIT 1`, [id]);
  if (existing) return;
  await insertSyncedRow(runtime, table, { id, ...insertFields });
}
