import type { QueryResult, SqlExecutor, SqlRow, SqlValue } from "../../../sync/engine.ts";
import type { Statement } from "../../../sync/queries/sql.ts";
import { assertUuidId } from "../../../sync/row-id.ts";
import { quoted } from "../../../sync/schema/table.ts";
import type { TableName } from "../../../sync/schema.ts";
import { HARD_DELETE_TABLES } from "../../../sync/write-catalogue.ts";
import type { DbClient } from "./db-client.ts";

const timeless: TableName[] = [
  "process_runs",
  "file_cache",
  "fs_entries",
  "fs_dir_meta",
  "git_cache",
  "asset_render_cache",
  "unsent_entries",
  "edited_texts",
];

/** Not read from the schema: that comes with the engine, and a write may be made before it. */
const tablesWithout: Record<"created_at" | "updated_at", TableName[]> = {
  created_at: [...timeless, "browser_tab_state_safe", "browser_tab_state_secret"],
  updated_at: [
    ...timeless,
    "messages",
    "streaming_messages",
    "segments",
    "streaming_segments",
    "files",
  ],
};

/** For a transaction: none waits for the answer of the one before, as everybody else waits meanwhile. */
export async function executeAll(
  transaction: SqlExecutor,
  statements: readonly Statement[],
): Promise<void> {
  await Promise.all(statements.map((statement) => transaction.execute(...statement)));
}

/** Writes all of the statements, or none. */
export function writeAll(
  db: Pick<DbClient, "writeTransaction">,
  statements: readonly Statement[],
): Promise<void> {
  return db.writeTransaction((transaction) => executeAll(transaction, statements));
}

/**
 * Builds the writes of stores: stamps their times and refuses what could never reach the service.
 * Names of tables and columns come from the schema; a condition holds `?` for each of its values.
 */
export function createSqlWriter(execute: SqlExecutor["execute"]) {
  async function dbInsert(table: string, row: SqlRow): Promise<QueryResult> {
    assertUuidId(table, row.id);
    const values = { ...stamp(table, ["created_at", "updated_at"]), ...row };
    const columns = Object.keys(values);
    const places = columns.map(() => "?");
    return execute(
      `INSERT INTO ${quoted(table)} (${columns.map(quoted).join(", ")}) VALUES (${places.join(", ")})`,
      Object.values(values),
    );
  }

  async function dbUpdate(
    table: string,
    patch: SqlRow,
    where: string,
    params: readonly SqlValue[] = [],
  ): Promise<QueryResult> {
    const values = { ...stamp(table, ["updated_at"]), ...patch };
    const assignments = Object.keys(values).map((column) => `${quoted(column)} = ?`);
    return execute(`UPDATE ${quoted(table)} SET ${assignments.join(", ")} WHERE ${where}`, [
      ...Object.values(values),
      ...params,
    ]);
  }

  async function dbDelete(
    table: string,
    where: string,
    params: readonly SqlValue[] = [],
  ): Promise<QueryResult> {
    if (!HARD_DELETE_TABLES.has(table)) {
      throw new Error(
        `[db] Hard delete not allowed on "${table}"; use dbSoftDelete instead. If this table genuinely needs hard delete, add it to shared/sync/write-catalogue`,
      );
    }
    return execute(`DELETE FROM ${quoted(table)} WHERE ${where}`, params);
  }

  async function dbSoftDelete(
    table: string,
    where: string,
    params: readonly SqlValue[] = [],
  ): Promise<QueryResult> {
    const now = Date.now();
    return dbUpdate(table, { updated_at: now, deleted_at: now }, where, params);
  }

  return { dbInsert, dbUpdate, dbDelete, dbSoftDelete };
}

/** The time now for those of the columns that the table has. */
function stamp(table: string, columns: (keyof typeof tablesWithout)[]): SqlRow {
  const now = Date.now();
  const kept = columns.filter((column) => !tablesWithout[column].includes(table as TableName));
  return Object.fromEntries(kept.map((column) => [column, now]));
}
