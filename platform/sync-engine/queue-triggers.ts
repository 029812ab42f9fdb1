import { quoted, type TableDefinition } from "#shared/sync/schema/table.ts";
import type { Sqlite } from "./sqlite.ts";
import type { Schema } from "./tables.ts";

/**
 * Each local change of a synced row becomes an operation in the queue, and the first one keeps what the
 * service last said about the row. Triggers see to that. A table gets its own with its first local write:
 * their long texts would hold up every start, and most tables are never written here. The key of an operation is
 * random: a restored copy of the file counts on from where it was, and must not repeat keys that the service knows.
 */
export class QueueTriggers {
  private readonly made = new Set<string>();

  constructor(
    private readonly sqlite: Sqlite,
    private readonly schema: Schema,
  ) {}

  /** To call within the transaction of a local write. True when triggers were missing. */
  ensure(tables: ReadonlySet<string>): boolean {
    let wasMissing = false;
    for (const table of tables) {
      if (this.made.has(table)) continue;
      this.made.add(table);
      const definition = Object.hasOwn(this.schema, table) ? this.schema[table] : undefined;
      if (!definition || definition.localOnly || this.exist(table)) continue;
      this.sqlite.exec(queueTriggers(table, definition));
      wasMissing = true;
    }
    return wasMissing;
  }

  /** A transaction was rolled back, perhaps one that had made some. */
  forget() {
    this.made.clear();
  }

  private exist(table: string): boolean {
    // The triggers of earlier versions give no keys.
    const sql =
      "SELECT 1 FROM sqlite_schema WHERE type = 'trigger' AND name = ? AND instr(sql, 'random()')";
    return this.sqlite.run(sql, [`sync_${table}_on_insert`]).rows.length > 0;
  }
}

function queueTriggers(table: string, definition: TableDefinition): string {
  const { trackedColumns: tracked = [], parentOfNew } = definition;
  const columns = Object.keys(definition.columns);
  const local = "(SELECT applying FROM sync_state) = 0";
  const newTrigger = (ending: string) => {
    const name = quoted(`sync_${table}_${ending}`);
    return `DROP TRIGGER IF EXISTS ${name}; CREATE TRIGGER ${name}`;
  };
  const trigger = (
    event: string,
    condition: string,
    row: "OLD" | "NEW",
    op: string,
    data?: string,
    previous?: string,
    parent?: string,
  ) => `
    ${newTrigger(`on_${event.toLowerCase()}`)} AFTER ${event} ON ${quoted(table)}
    WHEN ${condition} BEGIN
      INSERT INTO upload_queue (data) VALUES (
        '{"op":"${op}","type":"${table}","key":"' || (random() & ${2n ** 63n - 1n})
        || '","id":' || json_quote(${row}.id) ${data ? `|| ',"data":' || ${data}` : ""}
        ${previous ? `|| ',"previous":' || ${previous}` : ""}
        ${parent ? `|| ',"parentId":' || json_quote((${parent}))` : ""} || '}'
      );
      INSERT INTO sync_unconfirmed VALUES (
        '${table}', ${row}.id, ${event === "INSERT" ? "NULL" : filledColumns("OLD", columns)}, last_insert_rowid()
      ) ON CONFLICT DO UPDATE SET last_id = excluded.last_id;
    END;`;

  const changed = columns.map((column) => `OLD.${quoted(column)} IS NOT NEW.${quoted(column)}`);
  return [
    trigger("INSERT", local, "NEW", "PUT", filledColumns("NEW", columns), undefined, parentOfNew),
    trigger(
      "UPDATE",
      `${local} AND (${changed.join(" OR ")})`,
      "NEW",
      "PATCH",
      changedColumns(columns),
      tracked.length > 0 ? filledColumns("OLD", tracked) : undefined,
      parentOfNew,
    ),
    trigger("DELETE", local, "OLD", "DELETE"),
    `${newTrigger("keep_id")} BEFORE UPDATE OF id ON ${quoted(table)}
     WHEN OLD.id IS NOT NEW.id BEGIN SELECT RAISE(ABORT, 'the id of a synced row cannot change'); END;`,
  ].join("\n");
}

const filledColumns = (row: "OLD" | "NEW", columns: readonly string[]) =>
  jsonObject(columns, (column) => `${row}.${column} IS NOT NULL`, row);

const changedColumns = (columns: string[]) =>
  jsonObject(columns, (column) => `NEW.${column} IS NOT OLD.${column}`, "NEW");

/** SQL for a JSON object of those columns for which the condition holds. */
function jsonObject(
  columns: readonly string[],
  condition: (column: string) => string,
  row: "OLD" | "NEW",
): string {
  const members = columns.map((name) => {
    const column = quoted(name);
    return `iif(${condition(column)}, ',"${name}":' || json_quote(${row}.${column}), '')`;
  });
  return `'{' || substr(${members.join(" || ")}, 2) || '}'`;
}
