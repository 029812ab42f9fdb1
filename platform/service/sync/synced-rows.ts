import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { quoted } from "#shared/sync/schema/table.ts";
import { type Row, SYNC_SCHEMA, type TableName } from "#shared/sync/schema.ts";
import { monthBucket, weekBucket } from "#shared/sync/time-buckets.ts";
import type { Database, Statement } from "../database.ts";

export interface RowWrite {
  table: TableName;
  id: string;
  /** Null for a new row. */
  before: SqlRow | null;
  /** Null for a deleted one. */
  after: SqlRow | null;
}

interface TableStatements {
  columns: string[];
  read: Statement;
  write: Statement;
  remove: Statement;
}

/** Not far beyond it, in both directions, there are no dates any more. */
const maxTime = 8e15;

/**
 * The synced tables. Whatever part of the service changes one of their rows does it here: the streams
 * that clients follow learn of it.
 */
export class SyncedRows {
  /** The place of the last change; they are counted over all tables. */
  lastVersion = 0;

  private readonly lastVersions = new Map<TableName, number>();
  private readonly statements = new Map<TableName, TableStatements>();
  private readonly noteVersion: Statement;
  private readonly readVersion: Statement;
  private readonly selectChanged: Statement;
  private readonly listeners = new Set<(write: RowWrite | null) => void>();

  constructor(private readonly database: Database) {
    this.countVersions();
    // A bucket that had counted changes of a failed transaction would miss as many after a restart.
    database.onRollback(() => this.countVersions());
    this.noteVersion = database.statement(`
      INSERT INTO row_versions (table_name, id, version, length) VALUES (?, ?, ?, ?)
      ON CONFLICT DO UPDATE SET version = excluded.version, length = excluded.length`);
    this.selectChanged = database.statement(`
      SELECT json_group_array(row) AS rows FROM row_versions WHERE table_name = ? AND version > ?`);
    this.readVersion = database.statement(
      "SELECT version FROM row_versions WHERE table_name = ? AND id = ?",
    );
  }

  /** Calls back after each change, before its transaction has ended; after `insertAll` once, with null. */
  onChange(listener: (write: RowWrite | null) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Calls back after each transaction in which there was such a change. */
  onCommitted(isMeant: (write: RowWrite | null) => boolean, listener: () => void): void {
    let hasNews = false;
    this.onChange((write) => {
      hasNews ||= isMeant(write);
    });
    this.database.onCommit(() => {
      if (!hasNews) return;
      hasNews = false;
      listener();
    });
  }

  /** The place of a table's last change. */
  lastVersionOf(table: TableName): number {
    return this.lastVersions.get(table) ?? 0;
  }

  /** The rows of a table that changed after another change, as JSON numbers of `row_versions`. */
  changedAfter(table: TableName, version: number): string {
    return this.selectChanged.all([table, version])[0]?.rows as string;
  }

  read<Table extends TableName>(table: Table, id: string | null | undefined): Row<Table> | null {
    return (this.statementsOf(table).read.all([id ?? null])[0] as Row<Table> | undefined) ?? null;
  }

  /** Whether there is such a row or ever was. */
  hasKnown(table: TableName, id: string): boolean {
    return this.readVersion.all([table, id]).length > 0;
  }

  /**
   * Makes the row or changes the given columns of it; without values it deletes the row. Columns that
   * the table lacks are ignored.
   */
  write<Name extends TableName>(table: Name, id: string, values: Partial<Row<Name>> | null): void {
    const { columns, write, remove } = this.statementsOf(table);
    this.database.transaction(() => {
      const before = this.read(table, id);
      if (values) {
        const row = withTimeBuckets(table, { ...before, ...values, id });
        const content = columns.map((name) => row[name] ?? null);
        write.run([id, ...content]);
        this.noteChange({ table, id, before, after: row }, textLength(content));
      } else {
        remove.run([id]);
        this.noteChange({ table, id, before, after: null }, 0);
      }
    });
  }

  /** For thousands of new rows. Nothing is pushed: clients get by sync those that they look at. */
  insertAll<Name extends TableName>(table: Name, rows: Partial<Row<Name>>[]): void;
  insertAll(table: TableName, rows: SqlRow[]): void {
    if (rows.length === 0) return;
    const { columns } = this.statementsOf(table);
    const filled = rows.map((row) => withTimeBuckets(table, row));
    const used = ["id", ...columns].filter((name) => filled.some((row) => name in row));
    const contents = filled.map((row) => used.map((name) => row[name] ?? null));
    const versions = contents.map((content) => [content[0], textLength(content.slice(1))]);
    this.database.transaction(() => {
      this.database.run(
        `INSERT INTO ${table} (${used.map(quoted).join(", ")})
         SELECT ${used.map((_, index) => `value ->> ${index}`).join(", ")} FROM jsonb_each(?)`,
        [JSON.stringify(contents)],
      );
      this.database.run(
        `INSERT INTO row_versions (table_name, id, version, length)
         SELECT ?, value ->> 0, ? + key + 1, value ->> 1 FROM jsonb_each(?)`,
        [table, this.lastVersion, JSON.stringify(versions)],
      );
      this.lastVersion += rows.length;
      this.lastVersions.set(table, this.lastVersion);
      for (const listener of this.listeners) listener(null);
    });
  }

  private countVersions() {
    this.lastVersions.clear();
    // One look into the index for each table, however many rows there are.
    const versions = this.database.all(
      `SELECT value AS table_name,
         (SELECT max(version) FROM row_versions WHERE table_name = value) AS version
       FROM json_each(?)`,
      [JSON.stringify(Object.keys(SYNC_SCHEMA))],
    );
    for (const { table_name, version } of versions) {
      this.lastVersions.set(table_name as TableName, version as number);
    }
    this.lastVersion = Math.max(0, ...this.lastVersions.values());
  }

  private noteChange(write: RowWrite, length: number) {
    const { table, id } = write;
    this.lastVersion++;
    this.lastVersions.set(table, this.lastVersion);
    this.noteVersion.run([table, id, this.lastVersion, length]);
    for (const listener of this.listeners) listener(write);
  }

  private statementsOf(table: TableName): TableStatements {
    const known = this.statements.get(table);
    if (known) return known;
    const columns = Object.keys(SYNC_SCHEMA[table].columns);
    const names = columns.map(quoted);
    const statements = {
      columns,
      read: this.database.statement(`SELECT id, ${names.join(", ")} FROM ${table} WHERE id = ?`),
      write: this.database.statement(`
        INSERT INTO ${table} (id, ${names.join(", ")}) VALUES (?${", ?".repeat(names.length)})
        ON CONFLICT DO UPDATE SET ${names.map((name) => `${name} = excluded.${name}`).join(", ")}`),
      remove: this.database.statement(`DELETE FROM ${table} WHERE id = ?`),
    };
    this.statements.set(table, statements);
    return statements;
  }
}

function textLength(values: SqlValue[]): number {
  return values.reduce<number>(
    (sum, value) => sum + (typeof value === "string" ? value.length : 0),
    0,
  );
}

/** Fills the columns by which streams select rows of one month or week. */
function withTimeBuckets(table: TableName, row: SqlRow): SqlRow {
  const bucket = (name: string, of: typeof monthBucket, time: unknown) => {
    const isTime = typeof time === "number" && Math.abs(time) <= maxTime;
    return { ...row, [name]: isTime ? of(time) : null };
  };
  if (table === "threads") {
    return bucket("month_bucket", monthBucket, row.last_message_at ?? row.created_at);
  }
  if (table === "browser_history_urls") {
    return bucket("month_bucket", monthBucket, row.last_visit_time);
  }
  if (table === "browser_history_visits") return bucket("week_bucket", weekBucket, row.visit_time);
  return row;
}

/** A column that the row lacks is null. */
export function pickColumns(row: SqlRow, columns: string[]) {
  return Object.fromEntries(columns.map((column) => [column, row[column] ?? null]));
}
