import { createHash, randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { TurnChangePathKind, TurnChangeType } from "#shared/types/changes.ts";
import type { Bytes, FilePlace } from "../files/file-place.ts";
import type { ServiceParts } from "../parts.ts";
import type { ChangeableFiles } from "./change-files.ts";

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
    const id = String(change?.id ?? randomUUID());
    const known = this.find("turn_change_paths", "path = ? AND +turn_change_id = ?", [path, id]);
    const pathId = String(known?.id ?? randomUUID());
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
    const hash = createHash("sha256").update(`${change?.manifest_hash}\n${kind}\n${path}\n`);

    database.transaction(() => {
      rows.write("turn_changes", id, {
        ...shared,
        item_count: Number(change?.item_count ?? 0) + (known ? 0 : 1),
        revision: Number(change?.revision ?? 0) + 1,
        manifest_hash: hash.update(content ?? "").digest("hex"),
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
      database.run(
        `INSERT INTO snapshots VALUES (?, ?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET "after" = excluded."after"`,
        [pathId, id, path, JSON.stringify(place), files.read(place), content],
      );
      files.write(place, content);
    });
  }

  /** What a thread has changed so far can no longer be shown or undone. */
  expire(threadId: string): void {
    const { clock, database, rows } = this.parts;
    const updated_at = clock.now();
    const idsIn = (table: string) =>
      database.all(`SELECT id FROM ${table} WHERE thread_id = ?`, [threadId]) as { id: string }[];
    database.transaction(() => {
      for (const { id } of idsIn("turn_changes")) {
        database.run("DELETE FROM snapshots WHERE turn_change_id = ?", [id]);
        rows.write("turn_changes", id, { status: "expired", updated_at });
      }
      for (const { id } of idsIn("turn_change_paths")) {
        rows.write("turn_change_paths", id, { turn_change_status: "expired", updated_at });
      }
    });
  }

  private find(table: string, condition: string, values: (string | null)[]) {
    const sql = `SELECT * FROM ${table} WHERE ${condition}`;
    return this.parts.database.all(sql, values)[0] as SqlRow | undefined;
  }
}
