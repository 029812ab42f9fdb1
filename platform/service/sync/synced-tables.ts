import { ROOT_PAGE_SIZE } from "#shared/sync/definitions/heads.ts";
import type { TableDefinition } from "#shared/sync/schema/table.ts";
import { quoted } from "#shared/sync/schema/table.ts";
import { SYNC_SCHEMA, type TableName } from "#shared/sync/schema.ts";
import type { Database } from "../database.ts";

/** A page of a thread is thereby found as quickly in a long one. */
const rootPages = `thread_id, (turn_order - 1) / ${ROOT_PAGE_SIZE}`;

/** Null for a message that no automation has posted. Clients write the column, so it may hold anything. */
export const postingAutomation =
  "CASE WHEN json_valid(config) THEN json_type(config, '$.automation') END";

/** What streams and uploads look for beyond the indexes of the local databases. */
const serviceIndexes: Partial<Record<TableName, string[]>> = {
  browser_history_urls: ["user_id, month_bucket"],
  browser_sessions: ["space_id, ended_at"],
  drive_items: ["space_id, path"],
  files: [rootPages],
  // What a user has written lies among the prompts of years.
  messages: [rootPages, `thread_id, role, ${postingAutomation}, turn_order`],
  process_runs: ["drive_item_id, started_at", "fly_machine_id, started_at", "finished_at"],
  segments: [rootPages],
  settings: ["user_id"],
  threads: [
    "user_id, space_id, agent_id, coalesce(last_message_at, created_at)",
    "user_id, sidebar_slot",
  ],
  tool_calls: ["message_id"],
  turn_change_paths: [rootPages],
  turn_changes: [rootPages],
};

/** The tables of the local databases that the service holds too. */
export const syncedTables = (Object.entries(SYNC_SCHEMA) as [TableName, TableDefinition][]).filter(
  ([, { localOnly }]) => !localOnly,
);

/** Makes the synced tables, and gives them the columns that the schema has gained since. */
export function upgradeSyncedTables(database: Database): void {
  const existing = new Set(
    database
      .all(`SELECT t.name || '.' || c.name AS name
            FROM sqlite_schema t JOIN pragma_table_info(t.name) c WHERE t.type = 'table'`)
      .map(({ name }) => name),
  );
  const steps = syncedTables.flatMap(([table, { columns, indexes }]) => {
    const definitions = Object.entries(columns).map(([name, type]) => ({
      name,
      sql: `${quoted(name)} ${type}`,
    }));
    const indexed = [
      ...Object.values(indexes).map((names) => names.map(quoted).join(", ")),
      ...(serviceIndexes[table] ?? []),
    ];
    return [
      ...(existing.has(`${table}.id`)
        ? definitions
            .filter(({ name }) => !existing.has(`${table}.${name}`))
            .map(({ sql }) => `ALTER TABLE ${table} ADD COLUMN ${sql}`)
        : [
            `CREATE TABLE ${table}
             (id TEXT PRIMARY KEY NOT NULL, ${definitions.map(({ sql }) => sql).join(", ")})`,
          ]),
      ...indexed.map((list) => {
        const name = `${table} by ${list.replaceAll('"', "")}`;
        return `CREATE INDEX IF NOT EXISTS "${name}" ON ${table} (${list})`;
      }),
    ];
  });
  database.exec(steps.join(";\n"));
}
