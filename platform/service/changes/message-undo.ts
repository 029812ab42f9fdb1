import type { SqlRow } from "#shared/sync/engine.ts";
import type { SnapshotVersion } from "#shared/types/changes.ts";
import type { OwnedThread, ThreadRows } from "../chat/rows/thread-rows.ts";
import { refuseOffline } from "../computers/office.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";
import { type Snapshot, Snapshots } from "./snapshots.ts";

/** A change that was undone, with the status that it and each of its undone files had. */
interface UndoneChange {
  id: string;
  status: string;
  fileStatuses: Record<string, string>;
}

/**
 * Undoes what a thread has changed from one turn on, and redoes it: all files or, with a refusal, none.
 * A file that the user has undone by itself is left alone by both.
 */
export class MessageUndo {
  private readonly snapshots: Snapshots;

  constructor(
    private readonly parts: ServiceParts,
    private readonly threads: ThreadRows,
  ) {
    this.snapshots = new Snapshots(parts);
  }

  /** Takes the place of an undo that is in effect. Answers the ids of the changes, oldest first. */
  apply(thread: OwnedThread, messageId: string, turnOrder: number): string[] {
    const { database } = this.parts;
    return database.transaction(() => {
      this.redo(thread);
      const undone = this.restoreFrom(thread, turnOrder).reverse();
      const changeIds = undone.map(({ id }) => id);
      database.run("INSERT OR REPLACE INTO message_undos VALUES (?, ?)", [
        thread.threadId,
        JSON.stringify(undone),
      ]);
      this.threads.update(thread.threadId, {
        file_undo_message_id: messageId,
        file_undo_change_ids: JSON.stringify(changeIds),
      });
      return changeIds;
    });
  }

  redo({ threadId, spaceId }: OwnedThread): void {
    const { database } = this.parts;
    // A new message ends an undo by this column alone.
    if (!this.threads.read(threadId)?.file_undo_message_id) return;
    database.transaction(() => {
      const sql = "DELETE FROM message_undos WHERE thread_id = ? RETURNING changes";
      const undone = String(database.all(sql, [threadId])[0]?.changes ?? "[]");
      for (const { id, status, fileStatuses } of JSON.parse(undone) as UndoneChange[]) {
        const files = this.snapshots.ofChange(id, spaceId).filter(({ id }) => id in fileStatuses);
        for (const file of files) {
          this.putBack(file, "after", fileStatuses[file.id] ?? null, status);
        }
        if (files.length > 0) this.mark("turn_changes", id, { status });
      }
      this.threads.update(threadId, { file_undo_message_id: null, file_undo_change_ids: null });
    });
  }

  /** For good. */
  revert(thread: OwnedThread, turnOrder: number): void {
    this.parts.database.transaction(() => this.restoreFrom(thread, turnOrder));
  }

  private restoreFrom({ threadId, spaceId, userId }: OwnedThread, turnOrder: number) {
    const { database, rows } = this.parts;
    const changes = database.all(
      `SELECT id, status FROM turn_changes WHERE thread_id = ? AND turn_order >= ? AND user_id = ?
       ORDER BY turn_order DESC, created_at DESC`,
      [threadId, turnOrder, userId],
    ) as { id: string; status: string }[];

    return changes.flatMap(({ id, status }): UndoneChange[] => {
      const fileStatuses: UndoneChange["fileStatuses"] = {};
      for (const file of this.snapshots.ofChange(id, spaceId)) {
        const fileStatus = String(rows.read("turn_change_paths", file.id)?.status);
        if (fileStatus === "restored") continue;
        fileStatuses[file.id] = fileStatus;
        this.putBack(file, "before", "restored", "restored");
      }
      if (Object.keys(fileStatuses).length === 0) return [];
      this.mark("turn_changes", id, { status: "restored" });
      return [{ id, status, fileStatuses }];
    });
  }

  private putBack(
    file: Snapshot,
    version: SnapshotVersion,
    status: string | null,
    changeStatus: string,
  ) {
    const { spaceId, computerId } = file.place;
    if (computerId) refuseOffline(this.parts, spaceId, computerId);
    const obstacle = this.snapshots.obstacleTo(file);
    if (obstacle) throw new Refusal(409, obstacle);
    this.snapshots.putBack(file, version);
    this.mark("turn_change_paths", file.id, { status, turn_change_status: changeStatus });
  }

  private mark(table: "turn_changes" | "turn_change_paths", id: string, values: SqlRow) {
    this.parts.rows.write(table, id, { ...values, updated_at: this.parts.clock.now() });
  }
}
