import { contentHash } from "#shared/device/content-hash.ts";
import type { SnapshotVersion } from "#shared/types/changes.ts";
import type { Bytes, FilePlace } from "../files/file-place.ts";
import type { ChangeParts } from "./change-files.ts";

/** One file of a change. Clients can write into the rows of a change, so where it lies is told by this alone. */
export interface Snapshot {
  /** The id of its row in `turn_change_paths`. */
  id: string;
  path: string;
  place: FilePlace;
  beforeExists: boolean;
  afterExists: boolean;
  /** Since then somebody else has written into its file, and an agent over that. */
  isEdited: boolean;
  /** As it was before. */
  isRunnable: boolean;
}

/** The changed files as they were before their turn and after it. */
export class Snapshots {
  constructor(private readonly parts: Pick<ChangeParts, "database" | "files">) {}

  /** In the order in which they were first changed; none when the change has expired. */
  ofChange(turnChangeId: string, spaceId: string): Snapshot[] {
    const found = this.parts.database.all(
      `SELECT id, path, place, "before" NOT NULL AS had, "after" NOT NULL AS has, is_edited, is_runnable
       FROM snapshots WHERE turn_change_id = ? AND place ->> 'spaceId' = ? ORDER BY rowid`,
      [turnChangeId, spaceId],
    );
    return found.map(({ id, path, place, had, has, is_edited, is_runnable }) => ({
      id: id as string,
      path: path as string,
      place: JSON.parse(place as string),
      beforeExists: had === 1,
      afterExists: has === 1,
      isEdited: is_edited === 1,
      isRunnable: is_runnable === 1,
    }));
  }

  read({ id }: Snapshot, version: SnapshotVersion): Bytes | null {
    const sql = `SELECT content FROM snapshots JOIN file_contents ON hash = "${version}" WHERE id = ?`;
    return (this.parts.database.all(sql, [id])[0]?.content as Bytes | undefined) ?? null;
  }

  /** Whether its file is now as it was before the turn, or after it. */
  isInPlace({ id, place }: Snapshot, version: SnapshotVersion): boolean {
    const sql = 'SELECT "before", "after" FROM snapshots WHERE id = ?';
    const [expected] = this.parts.database.all(sql, [id]);
    return contentHash(this.parts.files.read(place)) === (expected?.[version] ?? null);
  }

  /** To be called before an agent of this user writes there: who undoes an earlier change is asked about the text. */
  noteEdits(place: FilePlace, userId: string): void {
    if (!this.hasUnknownText(place, { userId })) return;
    const sql = "UPDATE snapshots SET is_edited = 1 WHERE place = ?";
    this.parts.database.run(sql, [JSON.stringify(place)]);
  }

  /** Whether a file holds a text that is neither of the agents of this user, or of this thread, nor older. */
  hasUnknownText(place: FilePlace, writer: { userId: string } | { threadId: string }): boolean {
    const found = contentHash(this.parts.files.read(place));
    const [column, id] =
      "userId" in writer ? ["user_id", writer.userId] : ["thread_id", writer.threadId];
    const sql = `SELECT 1 FROM snapshots JOIN turn_changes ON turn_changes.id = turn_change_id
      WHERE place = ? AND ${column} = ? AND ("before" = ? OR "after" = ?) LIMIT 1`;
    const values = [JSON.stringify(place), id, found, found];
    return found !== null && this.parts.database.all(sql, values).length === 0;
  }

  putBack(snapshot: Snapshot, version: SnapshotVersion): void {
    const content = this.read(snapshot, version);
    const isRunnable = version === "before" && snapshot.isRunnable;
    if (content) this.parts.files.write(snapshot.place, content, { isRunnable });
    else this.parts.files.takeBack(snapshot.place);
  }
}
