import type { Row, TableName } from "#shared/sync/schema.ts";
import type { NewerText, SnapshotVersion } from "#shared/types/changes.ts";
import { refuseOffline } from "../computers/refusals.ts";
import type { OwnedThread, ThreadRows } from "../conversation/rows/thread-rows.ts";
import { type Bytes, fileNameOf } from "../files/file-place.ts";
import { Refusal } from "../refusal.ts";
import type { ChangeParts } from "./change-files.ts";
import { type LaterWork, laterWorkOn, ownThreadsIn, settleLaterWork } from "./later-work.ts";
import { type Snapshot, Snapshots } from "./snapshots.ts";

/** A change that was undone, with the status that it and each of its undone files had. */
interface UndoneChange {
  id: string;
  status: string;
  fileStatuses: Record<string, string>;
  /** Rows of other threads that were settled with it. */
  settledIds?: string[];
}

/**
 * Undoes what a thread has changed from one turn on, and redoes it: all files or, with a refusal, none.
 * A file that the user has undone by itself is left alone by both. What others have written since goes
 * only with `force`, and a redo brings back what its undo has replaced.
 */
export class MessageUndo {
  private readonly snapshots: Snapshots;

  constructor(
    private readonly parts: ChangeParts,
    private readonly threads: ThreadRows,
  ) {
    this.snapshots = new Snapshots(parts);
  }

  /** Takes the place of an undo that is in effect. Answers the ids of the changes, oldest first. */
  apply(
    thread: OwnedThread,
    messageId: string,
    { turnOrder, force }: { turnOrder: number; force: boolean },
  ): string[] {
    const { database } = this.parts;
    return database.transaction(() => {
      this.redo(thread, { force });
      const newer = new NewerTexts(thread);
      const undone = this.restoreFrom(thread, turnOrder, newer).reverse();
      if (!force) newer.refuse();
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

  redo(thread: OwnedThread, { force }: { force: boolean }): void {
    const { threadId, spaceId } = thread;
    const { database, files, rows } = this.parts;
    // A new message ends an undo by this column alone.
    if (!this.threads.read(threadId)?.file_undo_message_id) return;
    database.transaction(() => {
      const sql = "DELETE FROM message_undos WHERE thread_id = ? RETURNING changes";
      const undone = String(database.all(sql, [threadId])[0]?.changes ?? "[]");
      const newer = new NewerTexts(thread);
      for (const change of JSON.parse(undone) as UndoneChange[]) {
        const { id, status, fileStatuses, settledIds = [] } = change;
        const changed = this.snapshots.ofChange(id, spaceId).filter(({ id }) => id in fileStatuses);
        for (const file of changed) {
          if (newer.meets(file) && !this.snapshots.isInPlace(file, "before")) newer.add(file);
          this.settleLater(file, "updated_at", newer);
          this.putBack(file, "after", fileStatuses[file.id] ?? null, status);
        }
        if (changed.length > 0) this.mark("turn_changes", id, { status });
        for (const settledId of settledIds) {
          const isThere = rows.read("turn_change_paths", settledId) !== null;
          if (isThere) this.mark("turn_change_paths", settledId, { status: "pending" });
        }
      }
      if (!force) newer.refuse();
      const replaced = database.all(
        "DELETE FROM replaced_files WHERE thread_id = ? RETURNING place, content",
        [threadId],
      );
      for (const { place, content } of replaced) {
        files.write(JSON.parse(String(place)), content as Bytes | null);
      }
      this.threads.update(threadId, { file_undo_message_id: null, file_undo_change_ids: null });
    });
  }

  /** For good. */
  revert(thread: OwnedThread, { turnOrder, force }: { turnOrder: number; force: boolean }): void {
    this.parts.database.transaction(() => {
      const newer = new NewerTexts(thread);
      this.restoreFrom(thread, turnOrder, newer);
      if (!force) newer.refuse();
    });
  }

  private restoreFrom(
    { threadId, spaceId, userId }: OwnedThread,
    turnOrder: number,
    newer: NewerTexts,
  ) {
    const { database, rows } = this.parts;
    // The files of an undo that a new message has made final.
    database.run("DELETE FROM replaced_files WHERE thread_id = ?", [threadId]);
    const changes = database.all(
      `SELECT id, status FROM turn_changes WHERE thread_id = ? AND turn_order >= ? AND user_id = ?
       ORDER BY turn_order DESC, created_at DESC`,
      [threadId, turnOrder, userId],
    ) as { id: string; status: string }[];

    return changes.flatMap(({ id, status }): UndoneChange[] => {
      const fileStatuses: UndoneChange["fileStatuses"] = {};
      const settledIds: string[] = [];
      for (const file of this.snapshots.ofChange(id, spaceId)) {
        const fileStatus = String(rows.read("turn_change_paths", file.id)?.status);
        if (fileStatus === "restored") continue;
        fileStatuses[file.id] = fileStatus;
        const isNewest = newer.meets(file);
        if (file.isEdited || !this.snapshots.isInPlace(file, "after")) {
          newer.add(file);
          if (isNewest) this.keepReplaced(threadId, file);
        }
        settledIds.push(...this.settleLater(file, "created_at", newer));
        this.putBack(file, "before", "restored", "restored");
      }
      if (Object.keys(fileStatuses).length === 0) return [];
      this.mark("turn_changes", id, { status: "restored" });
      return [{ id, status, fileStatuses, settledIds }];
    });
  }

  private keepReplaced(threadId: string, { place }: Snapshot) {
    const { database, files } = this.parts;
    database.run("INSERT INTO replaced_files VALUES (?, ?, ?)", [
      threadId,
      JSON.stringify(place),
      files.read(place),
    ]);
  }

  /** Answers the rows that waited for a decision. */
  private settleLater(file: Snapshot, since: "created_at" | "updated_at", newer: NewerTexts) {
    const later = laterWorkOn(file, since, this.parts);
    if (later.length > 0) newer.add(file, later);
    return settleLaterWork(later, this.parts);
  }

  private putBack(
    file: Snapshot,
    version: SnapshotVersion,
    status: string | null,
    changeStatus: string,
  ) {
    const { spaceId, computerId } = file.place;
    if (computerId) refuseOffline(this.parts, spaceId, computerId);
    const obstacle = this.parts.files.obstacleTo(file.place);
    if (obstacle) throw new Refusal(409, obstacle);
    this.snapshots.putBack(file, version);
    this.mark("turn_change_paths", file.id, { status, turn_change_status: changeStatus });
  }

  private mark<Name extends TableName>(table: Name, id: string, values: Partial<Row<Name>>) {
    this.parts.rows.write(table, id, { ...values, updated_at: this.parts.clock.now() });
  }
}

/** Gathers what others have written since into the files of an undo or a redo. */
class NewerTexts {
  private readonly met = new Set<string>();
  private readonly fileNames = new Set<string>();
  private readonly works: LaterWork[] = [];

  constructor(private readonly thread: OwnedThread) {}

  /** Answers whether it is the first change of its file that comes by. */
  meets({ place }: Snapshot): boolean {
    const key = JSON.stringify(place);
    return !this.met.has(key) && Boolean(this.met.add(key));
  }

  add({ place }: Snapshot, works: readonly LaterWork[] = []) {
    this.fileNames.add(fileNameOf(place));
    this.works.push(...works);
  }

  refuse() {
    if (this.fileNames.size === 0) return;
    const fileNames = [...this.fileNames];
    const details: NewerText = { fileNames, ...ownThreadsIn(this.works, this.thread.userId) };
    throw new Refusal(409, `Changed since by others: ${fileNames.join(", ")}`, details);
  }
}
