import type { SqlRow } from "#shared/sync/engine.ts";
import { quoted } from "#shared/sync/schema/table.ts";
import type { ServiceParts } from "../../parts.ts";
import { partsOfMessage } from "./message-rows.ts";

/** Whoever has deleted a thread and lost the network may have taken it back since. */
export const keptForMs = 7 * 86_400_000;

/** What goes with a thread, in the order in which it can come back. */
const syncedContent = ["messages", ...partsOfMessage, "thread_subscriptions"] as const;

const ofThread = "thread_id = ?1";

/** The same in the tables that only the service has. */
const ownContent = {
  snapshots: `turn_change_id IN (SELECT id FROM turn_changes WHERE ${ofThread})`,
  reply_drafts: `reply_id IN (SELECT reply_id FROM turns WHERE ${ofThread})`,
  model_answers: `reply_id IN (SELECT reply_id FROM turns WHERE ${ofThread})`,
  tool_results: ofThread,
  turns: ofThread,
};

/** Copies of deleted threads, from which the same rows are made again when the user takes the deletion back. */
export class DeletedThreads {
  constructor(private readonly parts: Pick<ServiceParts, "clock" | "database" | "rows">) {}

  /** Before the content is deleted. What goes at one time comes back together. */
  keep(thread: SqlRow, deletedAt: number): void {
    const { database } = this.parts;
    // An empty one may have taken the place of the main thread that is kept.
    const sql = "SELECT 1 FROM messages WHERE thread_id = ? LIMIT 1";
    if (database.all(sql, [thread.id as string]).length === 0) return;
    database.run("INSERT OR REPLACE INTO deleted_threads VALUES (?, ?, ?, ?)", [
      thread.id as string,
      thread.parent_thread_id ?? null,
      deletedAt,
      JSON.stringify(thread),
    ]);
    const synced = syncedContent.map((table) => [table, ofThread] as const);
    for (const [table, condition] of [...synced, ...Object.entries(ownContent)]) {
      const members = this.columnsOf(table).map(({ name, isBlob }) => {
        const value = quoted(name);
        // Where no file was, there is null. `hex` alone would make an empty one of it.
        return `'${name}', ${isBlob ? `iif(${value} IS NULL, NULL, hex(${value}))` : value}`;
      });
      database.run(
        `INSERT INTO deleted_thread_rows
         SELECT ?1, '${table}', json_object(${members.join(", ")}) FROM ${table} WHERE ${condition}`,
        [thread.id as string],
      );
    }
  }

  /**
   * The thread that an uploaded row brings back. The main thread with an agent always has the same id, so a new
   * one is told by its time.
   */
  find({ id, user_id, created_at, space_id }: SqlRow): SqlRow | null {
    const [kept] = this.parts.database.all('SELECT "row" FROM deleted_threads WHERE id = ?', [
      id ?? null,
    ]);
    const thread: SqlRow | null = kept ? JSON.parse(kept.row as string) : null;
    // Who was sent away could have what waits there run on under another space.
    const isSame =
      thread?.user_id === user_id &&
      thread?.created_at === created_at &&
      thread?.space_id === space_id;
    // What could be done again by an undo of files went with the thread.
    return isSame ? { ...thread, file_undo_message_id: null, file_undo_change_ids: null } : null;
  }

  /** Makes the content of a thread that is there again, and its children. Answers the ids of all. */
  bringBack(threadId: string): string[] {
    const { database, rows } = this.parts;
    const children = database.all(
      `SELECT c.id, c."row" FROM deleted_threads c JOIN deleted_threads p ON p.id = c.parent_id
       WHERE p.id = ? AND c.deleted_at = p.deleted_at`,
      [threadId],
    );
    for (const table of syncedContent) {
      const kept = database.all(
        'SELECT "row" FROM deleted_thread_rows WHERE thread_id = ? AND table_name = ?',
        [threadId, table],
      );
      for (const { row } of kept) {
        const { id, ...values } = JSON.parse(row as string);
        rows.write(table, id, values);
      }
    }
    for (const table of Object.keys(ownContent)) {
      const values = this.columnsOf(table).map(({ name, isBlob }) =>
        isBlob ? `unhex("row" ->> '${name}')` : `"row" ->> '${name}'`,
      );
      database.run(
        `INSERT INTO ${table} SELECT ${values.join(", ")} FROM deleted_thread_rows
         WHERE thread_id = ? AND table_name = '${table}'`,
        [threadId],
      );
    }
    database.run("DELETE FROM deleted_threads WHERE id = ?", [threadId]);
    return [
      threadId,
      ...children.flatMap(({ id, row }) => {
        rows.write("threads", id as string, JSON.parse(row as string));
        return this.bringBack(id as string);
      }),
    ];
  }

  removeExpired(): void {
    const { clock, database } = this.parts;
    database.run("DELETE FROM deleted_threads WHERE deleted_at < ?", [clock.now() - keptForMs]);
  }

  private columnsOf(table: string): { name: string; isBlob: boolean }[] {
    const columns = this.parts.database.all("SELECT name, type FROM pragma_table_info(?)", [table]);
    return columns.map(({ name, type }) => ({ name: name as string, isBlob: type === "BLOB" }));
  }
}
