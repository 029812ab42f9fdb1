import { type ColumnType, quoted, type TableDefinition } from "#shared/sync/schema/table.ts";
import type { Sqlite } from "./sqlite.ts";

export type Schema = Readonly<Record<string, TableDefinition>>;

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
  const last = known
    ? (sqlite.run("SELECT schema FROM sync_state").rows[0]?.schema as string)
    : "{}";
  if (last === wanted) return;

  sqlite.exec("BEGIN");
  try {
    sqlite.exec(bookkeeping);
    if (!known) {
      sqlite.run("INSERT INTO sync_state (database_id) VALUES (?)", [crypto.randomUUID()]);
    }
    const statements = Object.entries(schema).flatMap(([name, definition]) =>
      known ? upgradeTable(sqlite, name, definition) : createTable(name, definition),
    );
    // Each script reads the whole schema anew, so one for all is many times as fast.
    sqlite.exec(statements.join(";"));
    sqlite.run("UPDATE sync_state SET schema = ?", [wanted]);
    if (keepsMoreThan(JSON.parse(last), schema)) {
      sqlite.run("UPDATE sync_streams SET position = ''");
    }
    sqlite.exec("COMMIT");
  } catch (error) {
    sqlite.exec("ROLLBACK");
    throw error;
  }
}

/**
 * Whether the service has to send its rows again, since the last version left something out of them. The file's tables
 * don't tell: a newer version may have made them before that one.
 */
function keepsMoreThan(last: Schema, schema: Schema): boolean {
  return Object.entries(schema).some(([name, { columns, localOnly }]) => {
    const known = last[name]?.localOnly === false ? last[name].columns : {};
    return !localOnly && Object.keys(columns).some((column) => !Object.hasOwn(known, column));
  });
}

const declare = (column: string, type: ColumnType) => `${quoted(column)} ${type.toUpperCase()}`;

function createTable(name: string, definition: TableDefinition): string[] {
  const columns = Object.entries(definition.columns).map(([column, type]) => declare(column, type));
  return [
    `CREATE TABLE ${quoted(name)} (id TEXT PRIMARY KEY NOT NULL, ${columns.join(", ")})`,
    ...createIndexes(name, definition),
  ];
}

function createIndexes(name: string, { indexes, indexConditions }: TableDefinition): string[] {
  return Object.entries(indexes).map(([index, columns]) => {
    const target = `${quoted(name)} (${columns.map(quoted).join(", ")})`;
    const where = indexConditions?.[index] ? ` WHERE ${indexConditions[index]}` : "";
    return `CREATE INDEX ${quoted(`sync_${name}_${index}`)} ON ${target}${where}`;
  });
}

/**
 * Adds what a table lacks, and takes away its triggers, which are made anew. An index that is as wanted stays: to make
 * all of a large file takes minutes on a slow disk.
 */
function upgradeTable(sqlite: Sqlite, name: string, definition: TableDefinition): string[] {
  const info = sqlite.run("SELECT name FROM pragma_table_info(?)", [name]).rows;
  if (info.length === 0) return createTable(name, definition);

  const present = new Set(info.map((column) => column.name));
  const missing = Object.entries(definition.columns).filter(([column]) => !present.has(column));
  const made = sqlite.run(
    "SELECT type, name, sql FROM sqlite_schema WHERE tbl_name = ? AND name GLOB ?",
    [name, `sync_${name}_*`],
  ).rows;
  const indexes = createIndexes(name, definition);
  const outdated = made.filter(({ sql }) => !indexes.includes(sql as string));
  return [
    ...outdated.map((old) => `DROP ${old.type} ${quoted(old.name as string)}`),
    ...missing.map(
      ([column, type]) => `ALTER TABLE ${quoted(name)} ADD COLUMN ${declare(column, type)}`,
    ),
    ...indexes.filter((index) => !made.some(({ sql }) => sql === index)),
  ];
}
