import type { ColumnType, TableDefinition } from "#shared/sync/schema/table.ts";
import type { Sqlite } from "./sqlite.ts";

export type Schema = Readonly<Record<string, TableDefinition>>;

export const quoted = (name: string) => `"${name}"`;

const bookkeeping = `
CREATE TABLE IF NOT EXISTS sync_state (
  database_id TEXT NOT NULL,
  schema TEXT NOT NULL DEFAULT '',
  -- 1 while rows of the service are written: these do not go back into the queue.
  applying INTEGER NOT NULL DEFAULT 0,
  has_synced INTEGER NOT NULL DEFAULT 0,
  priority_one_synced INTEGER NOT NULL DEFAULT 0
);
CREATE TABLE IF NOT EXISTS upload_queue (id INTEGER PRIMARY KEY AUTOINCREMENT, data TEXT NOT NULL);
-- The last operation of each transaction in the queue.
CREATE TABLE IF NOT EXISTS sync_transactions (last_id INTEGER PRIMARY KEY);
-- Rows with local changes that the service has not confirmed. "row" has what it last said of them, as
-- an object without the empty columns.
CREATE TABLE IF NOT EXISTS sync_unconfirmed (
  tbl TEXT NOT NULL, id TEXT NOT NULL, row TEXT, last_id INTEGER NOT NULL, PRIMARY KEY (tbl, id)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS sync_unconfirmed_by_change ON sync_unconfirmed (last_id);
CREATE TABLE IF NOT EXISTS sync_streams (
  key INTEGER PRIMARY KEY AUTOINCREMENT,
  name TEXT NOT NULL,
  params TEXT NOT NULL,
  priority INTEGER NOT NULL,
  position TEXT,
  synced INTEGER NOT NULL DEFAULT 0,
  -- Rises when the service starts anew; what then stays behind in an older round is not selected any more.
  round INTEGER NOT NULL DEFAULT 0,
  renewing INTEGER NOT NULL DEFAULT 0,
  -- Somebody has subscribed it, beside or instead of the program itself.
  explicit INTEGER NOT NULL DEFAULT 0,
  -- Seconds from the end of the last hold.
  ttl INTEGER NOT NULL DEFAULT 0,
  -- Empty while somebody holds it.
  expires_at INTEGER,
  UNIQUE (name, params)
);
-- Which stream selects which row. A row leaves its table with the last of its entries.
CREATE TABLE IF NOT EXISTS sync_selected (
  tbl TEXT NOT NULL, id TEXT NOT NULL, stream INTEGER NOT NULL, round INTEGER NOT NULL,
  PRIMARY KEY (tbl, id, stream)
) WITHOUT ROWID;
-- Results of writes that their window may not have got yet.
CREATE TABLE IF NOT EXISTS sync_results (
  window TEXT NOT NULL, call INTEGER NOT NULL, result TEXT NOT NULL, PRIMARY KEY (window, call)
) WITHOUT ROWID;
`;

/** Brings the file's tables to the given schema; quick when they are there already. */
export function prepareTables(sqlite: Sqlite, schema: Schema) {
  // REPLACE thereby counts as the deletion of the old row, which the queue would miss otherwise.
  sqlite.exec("PRAGMA recursive_triggers = ON");
  const wanted = JSON.stringify(schema);
  const known = sqlite.run("SELECT 1 FROM sqlite_schema WHERE name = 'sync_state'").rows.length > 0;
  if (known && sqlite.run("SELECT schema FROM sync_state").rows[0]?.schema === wanted) return;

  sqlite.exec("BEGIN");
  try {
    sqlite.exec(bookkeeping);
    if (!known) {
      sqlite.run("INSERT INTO sync_state (database_id) VALUES (?)", [crypto.randomUUID()]);
    }
    for (const [name, definition] of Object.entries(schema)) prepareTable(sqlite, name, definition);
    sqlite.run("UPDATE sync_state SET schema = ?", [wanted]);
    sqlite.exec("COMMIT");
  } catch (error) {
    sqlite.exec("ROLLBACK");
    throw error;
  }
}

function prepareTable(
  sqlite: Sqlite,
  name: string,
  { columns, indexes, localOnly }: TableDefinition,
) {
  const present = new Set(
    sqlite.run("SELECT name FROM pragma_table_info(?)", [name]).rows.map((row) => row.name),
  );
  const declarations = Object.entries(columns).map(([column, type]) => declare(column, type));
  if (present.size === 0) {
    const all = ["id TEXT PRIMARY KEY NOT NULL", ...declarations].join(", ");
    sqlite.exec(`CREATE TABLE ${quoted(name)} (${all})`);
  } else {
    const missing = declarations.filter(
      (_, index) => !present.has(Object.keys(columns)[index] as string),
    );
    for (const column of missing) sqlite.exec(`ALTER TABLE ${quoted(name)} ADD COLUMN ${column}`);
    // The service has sent these rows without the new columns, so it has to send them again.
    if (missing.length > 0 && !localOnly) sqlite.exec("UPDATE sync_streams SET position = NULL");
  }

  const made = sqlite.run(
    "SELECT type, name FROM sqlite_schema WHERE tbl_name = ? AND name GLOB ?",
    [name, `sync_${name}_*`],
  );
  for (const { type, name: old } of made.rows) sqlite.exec(`DROP ${type} ${quoted(old as string)}`);
  for (const [index, on] of Object.entries(indexes)) {
    const list = on.map(quoted).join(", ");
    sqlite.exec(`CREATE INDEX ${quoted(`sync_${name}_${index}`)} ON ${quoted(name)} (${list})`);
  }
  if (!localOnly) sqlite.exec(queueTriggers(name, Object.keys(columns)));
}

const declare = (column: string, type: ColumnType) => `${quoted(column)} ${type.toUpperCase()}`;

/**
 * Each local change of a synced row becomes an operation in the queue, and the first one keeps what the
 * service last said about the row.
 */
function queueTriggers(table: string, columns: string[]): string {
  const local = "(SELECT applying FROM sync_state) = 0";
  const trigger = (
    event: string,
    condition: string,
    row: "OLD" | "NEW",
    op: string,
    data?: string,
  ) => `
    CREATE TRIGGER ${quoted(`sync_${table}_on_${event.toLowerCase()}`)} AFTER ${event} ON ${quoted(table)}
    WHEN ${condition} BEGIN
      INSERT INTO upload_queue (data) VALUES (
        '{"op":"${op}","type":"${table}","id":' || json_quote(${row}.id) ${data ? `|| ',"data":' || ${data}` : ""} || '}'
      );
      INSERT INTO sync_unconfirmed VALUES (
        '${table}', ${row}.id, ${event === "INSERT" ? "NULL" : filledColumns("OLD", columns)}, last_insert_rowid()
      ) ON CONFLICT DO UPDATE SET last_id = excluded.last_id;
    END;`;

  const changed = columns.map((column) => `OLD.${quoted(column)} IS NOT NEW.${quoted(column)}`);
  return [
    trigger("INSERT", local, "NEW", "PUT", filledColumns("NEW", columns)),
    trigger(
      "UPDATE",
      `${local} AND (${changed.join(" OR ")})`,
      "NEW",
      "PATCH",
      changedColumns(columns),
    ),
    trigger("DELETE", local, "OLD", "DELETE"),
    `CREATE TRIGGER ${quoted(`sync_${table}_keep_id`)} BEFORE UPDATE OF id ON ${quoted(table)}
     WHEN OLD.id IS NOT NEW.id BEGIN SELECT RAISE(ABORT, 'the id of a synced row cannot change'); END;`,
  ].join("\n");
}

const filledColumns = (row: "OLD" | "NEW", columns: string[]) =>
  jsonObject(columns, (column) => `${row}.${column} IS NOT NULL`, row);

const changedColumns = (columns: string[]) =>
  jsonObject(columns, (column) => `NEW.${column} IS NOT OLD.${column}`, "NEW");

/** SQL for a JSON object of those columns for which the condition holds. */
function jsonObject(
  columns: string[],
  condition: (column: string) => string,
  row: "OLD" | "NEW",
): string {
  const members = columns.map((name) => {
    const column = quoted(name);
    return `iif(${condition(column)}, ',"${name}":' || json_quote(${row}.${column}), '')`;
  });
  return `'{' || substr(${members.join(" || ")}, 2) || '}'`;
}
