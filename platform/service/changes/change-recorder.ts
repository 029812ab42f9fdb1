import { createHash, randomUUID } from "node:crypto";
import { contentHash } from "#shared/device/content-hash.ts";
import type { Row, TableName } from "#shared/sync/schema.ts";
import type { TurnChangePathKind, TurnChangeType } from "#shared/types/changes.ts";
import type { Bytes, FilePlace } from "../files/file-place.ts";
import type { ServiceParts } from "../parts.ts";
import type { ChangeableFiles } from "./change-files.ts";
import { Snapshots } from "./snapshots.ts";

const keptForMs = 90 * 86_400_000;

export interface ChangingTurn {
  threadId: string;
  userId: string;
  turnOrder: number;
  replyId: string;
}

/** Changes files for a turn, and keeps what it takes to show and to undo that. */
export class ChangeRecorder {
  /** Clients order changes by their times, so no two have the same. */
  private lastTime = 0;

  constructor(private readonly parts: ServiceParts) {}

  /** Without content the file is deleted. */
  write(turn: ChangingTurn, place: FilePlace, content: Bytes | null, files: ChangeableFiles): void {
    const { clock, database, rows } = this.parts;
    const { spaceId, containerId, computerId } = place;
    const type: TurnChangeType = computerId ? "files" : "storage";
    const kind: TurnChangePathKind = content ? "write" : "unlink";
    const path = computerId ? place.path : `${spaceId}/${containerId}/${place.path}`;
    const now = Math.max(clock.now(), this.lastTime + 1);
    this.lastTime = now;

    const change = this.find("turn_changes", "message_id = ? AND computer_id IS ?", [
      turn.replyId,
      computerId,
    ]);
    const id = change?.id ?? randomUUID();
    const known = this.find("turn_change_paths", "path = ? AND +turn_change_id = ?", [path, id]);
    const pathId = known?.id ?? randomUUID();
    const shared = {
      thread_id: turn.threadId,
      space_id: spaceId,
      user_id: turn.userId,
      message_id: turn.replyId,
      turn_order: turn.turnOrder,
      type,
      change_id: change?.change_id ?? randomUUID(),
      computer_id: computerId,
      status: "pending",
      updated_at: now,
    };
    const after = contentHash(content);
    const manifest = `${change?.manifest_hash}\n${kind}\n${path}\n${after}`;

    database.transaction(() => {
      new Snapshots({ database, files }).noteEdits(place, turn.userId);
      rows.write("turn_changes", id, {
        ...shared,
        item_count: (change?.item_count ?? 0) + (known ? 0 : 1),
        revision: (change?.revision ?? 0) + 1,
        manifest_hash: createHash("sha256").update(manifest).digest("hex"),
        created_at: change?.created_at ?? now,
      });
      rows.write("turn_change_paths", pathId, {
        ...shared,
        turn_change_id: id,
        turn_change_status: "pending",
        container_id: containerId,
        path,
        kind,
        created_at: known?.created_at ?? now,
      });
      // What the user has kept, or undone, in the middle of the turn is what a later undo brings back.
      if (known && known.status !== "pending") {
        database.run("DELETE FROM snapshots WHERE id = ?", [pathId]);
      }
      this.keep(content);
      if (this.idsIn("snapshots", "id = ?", pathId).length > 0) {
        database.run('UPDATE snapshots SET "after" = ? WHERE id = ?', [after, pathId]);
      } else {
        const before = this.keep(files.read(place));
        const isRunnable = Number(files.isRunnable(place));
        const values = [pathId, id, path, JSON.stringify(place), before, after, isRunnable];
        database.run("INSERT INTO snapshots VALUES (?, ?, ?, ?, ?, ?, NULL, ?)", values);
      }
      files.write(place, content);
    });
  }

  /** A new turn ends what could be done again: no redo brings back what the thread's user has undone. */
  forgetUndone(threadId: string): void {
    const { database } = this.parts;
    database.transaction(() => {
      database.run("DELETE FROM message_undos WHERE thread_id = ?", [threadId]);
      database.run("DELETE FROM replaced_files WHERE thread_id = ?", [threadId]);
      // An undo in another thread, which can still be done again, has taken some along.
      database.run(
        `DELETE FROM snapshots WHERE id IN
           (SELECT id FROM turn_change_paths WHERE thread_id = ? AND status = 'restored')
         AND NOT EXISTS (SELECT 1 FROM message_undos WHERE instr(changes, snapshots.id))`,
        [threadId],
      );
    });
  }

  /** What a thread has changed so far can no longer be shown or undone. */
  expire(threadId: string): void {
    this.parts.database.transaction(() => {
      for (const id of this.idsIn("turn_changes", "thread_id = ?", threadId)) this.expireChange(id);
    });
  }

  /** What is old goes change by change. An undo that is in effect can be taken back for as long as it is. */
  *removeExpired(): Generator<void> {
    const old = `created_at < ? AND status <> 'expired'
      AND thread_id NOT IN (SELECT thread_id FROM message_undos)`;
    const until = this.parts.clock.now() - keptForMs;
    for (const id of this.idsIn("turn_changes", old, until)) {
      this.parts.database.derivedTransaction(() => this.expireChange(id));
      yield;
    }
  }

  private expireChange(id: string) {
    const { clock, database, rows } = this.parts;
    const updated_at = clock.now();
    database.run("DELETE FROM snapshots WHERE turn_change_id = ?", [id]);
    rows.write("turn_changes", id, { status: "expired", updated_at });
    for (const pathId of this.idsIn("turn_change_paths", "turn_change_id = ?", id)) {
      rows.write("turn_change_paths", pathId, { turn_change_status: "expired", updated_at });
    }
  }

  private idsIn(table: string, condition: string, value: string | number): string[] {
    const found = this.parts.database.all(`SELECT id FROM ${table} WHERE ${condition}`, [value]);
    return found.map(({ id }) => String(id));
  }

  /** Answers its hash. */
  private keep(content: Bytes | null): string | null {
    const hash = contentHash(content);
    const sql = "INSERT OR IGNORE INTO file_contents VALUES (?, ?)";
    if (content) this.parts.database.run(sql, [hash, content]);
    return hash;
  }

  private find<Name extends TableName>(table: Name, condition: string, values: (string | null)[]) {
    const sql = `SELECT * FROM ${table} WHERE ${condition}`;
    return this.parts.database.all(sql, values)[0] as Row<Name> | undefined;
  }
}
