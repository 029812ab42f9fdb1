import type { TableName } from "#shared/sync/schema.ts";
import { appRepository } from "../git/code-host/code-host.ts";
import type { ServiceParts } from "../parts.ts";
import { isShared } from "../sync/row-access.ts";
import { syncedTables } from "../sync/synced-tables.ts";

const keptForMs = 14 * 86_400_000;

/** So many rows are looked at, and so many removed, before others get their turn. */
const lookedAt = 1000;
const removedAtOnce = 20;

/** What the service alone knows of a row, by the column that has its id. */
const knownOfRows: Partial<Record<TableName, readonly [table: string, column: string][]>> = {
  api_keys: [
    ["api_key_hashes", "key_id"],
    ["secret_values", "secret_id"],
  ],
  drive_items: [["webhook_keys", "item_id"]],
  messages: [
    ["turns", "message_id"],
    ["reply_drafts", "reply_id"],
    ["model_answers", "reply_id"],
    ["tool_results", "reply_id"],
  ],
  secrets: [["secret_values", "secret_id"]],
};

type Parts = Pick<
  ServiceParts,
  "clock" | "codeHost" | "containers" | "database" | "rows" | "trash"
>;

/** Removes what belonged to spaces and accounts that were deleted two weeks ago. */
export class LeftRows {
  constructor(private readonly parts: Parts) {}

  *removeExpired(): Generator<void> {
    const { clock, database, rows } = this.parts;
    const until = [clock.now() - keptForMs];
    const spaces = "SELECT id FROM spaces WHERE deleted_at <= ? AND cleanup_attempts IS NULL";
    for (const { id } of database.all(spaces, until)) {
      yield* this.emptySpace(String(id));
      // The row itself tells clients that the space has ended.
      rows.write("spaces", String(id), { cleanup_attempts: 1 });
    }
    const users = "SELECT id FROM deleted_users WHERE deleted_at <= ?";
    for (const { id } of database.all(users, until)) {
      for (const [table] of syncedTables) {
        if (!isShared(table)) yield* this.removeRows(table, "user_id", String(id));
      }
      database.run("DELETE FROM deleted_users WHERE id = ?", [String(id)]);
    }
  }

  private *emptySpace(spaceId: string) {
    const { containers, database } = this.parts;
    // Those who know how to end them see to databases and uploads, and to what devices keep until they are told.
    const done = new Set(["databases", "device_trash", "left_files", "thread_files"]);
    for (const [table, { columns }] of syncedTables) {
      if (done.has(table)) continue;
      if ("space_id" in columns) yield* this.removeRows(table, "space_id", spaceId);
      done.add(table);
    }
    const ownTables = `SELECT t.name FROM sqlite_schema t JOIN pragma_table_info(t.name) c
      WHERE t.type = 'table' AND c.name = 'space_id'`;
    for (const { name } of database.all(ownTables)) {
      if (done.has(String(name))) continue;
      database.run(`DELETE FROM ${name} WHERE space_id = ?`, [spaceId]);
    }
    containers.removeDisksOf(spaceId);
  }

  /** Few tables have an index for this, and a long one takes a while to read. */
  private *removeRows(table: TableName, column: "space_id" | "user_id", owner: string) {
    const { database } = this.parts;
    const last = Number(database.all(`SELECT max(rowid) AS last FROM ${table}`)[0]?.last ?? 0);
    const select = `SELECT id FROM ${table} WHERE rowid > ? AND rowid <= ? AND +${column} = ?`;
    for (let from = 0; from < last; from += lookedAt) {
      const found = database.all(select, [from, from + lookedAt, owner]);
      const ids = found.map(({ id }) => String(id));
      while (ids.length > 0) {
        this.remove(table, ids.splice(0, removedAtOnce));
        yield;
      }
      yield;
    }
  }

  private remove(table: TableName, ids: string[]) {
    const { codeHost, containers, database, rows, trash } = this.parts;
    // Nobody waits for the disk: what comes back by a loss of power goes with the next look.
    database.derivedTransaction(() => {
      for (const [known, column] of knownOfRows[table] ?? []) {
        const sql = `DELETE FROM ${known} WHERE ${column} IN (SELECT value FROM json_each(?))`;
        database.run(sql, [JSON.stringify(ids)]);
      }
      for (const id of ids) {
        if (table === "drive_items") {
          containers.removeFiles(id);
          trash.removeAllOf(id);
          void codeHost.remove(appRepository(id)).catch(console.error);
        }
        rows.write(table, id, null);
      }
    });
  }
}
