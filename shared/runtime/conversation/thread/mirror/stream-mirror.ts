import { parseRecord } from "../../../../json.ts";
import type { SqlExecutor } from "../../../../sync/engine.ts";
import {
  insertMirrorMessage,
  type MirrorMessage,
  type MirrorSegment,
  saveMirrorSegments,
  saveStreamCursor,
  selectResumableMirror,
  selectStreamCursor,
} from "../../../../sync/queries/mirrored-replies.ts";
import {
  createStreamStateTable,
  deleteMirrorMessages,
  deleteStreamCursor,
  isMirrorOf,
} from "../../../../sync/queries/stream-mirror.ts";
import type { DbClient } from "../../../ground/db/db-client.ts";
import { executeAll, writeAll } from "../../../ground/db/sql-writer.ts";
import type { StreamCursorSnapshot } from "../protocol/stream-cursor.ts";
import { type ThreadMessage, toLocalMessageRow, toThreadMessages } from "../records/messages.ts";
import { type Segment, toStoredSegmentContent } from "../records/segments.ts";

export interface SavedCursor extends StreamCursorSnapshot {
  messageId: string;
  /** False while the segments do not tell where their next piece belongs. */
  isResumable: boolean;
}

/** A reply as far as this device had followed it. */
export interface LocalCopy {
  message: ThreadMessage;
  spaceId: string;
  /** Stands exactly behind the segments. Without it the reply is read again from its start. */
  cursor: StreamCursorSnapshot | null;
}

/** The copy of a live reply in the local database, which a reloaded page goes on from. */
export class StreamMirror {
  constructor(private readonly db: DbClient) {}

  /**
   * Writes changed segments with the cursor behind them, or without one when the run is over. False
   * when another window has copied more already: going back could leave a hole in front of its cursor.
   */
  writeMirror(
    message: MirrorMessage,
    segments: readonly Segment[],
    cursor: SavedCursor | null,
  ): Promise<boolean> {
    const { id, threadId } = message;
    const rows = segments.map((segment, position) => toMirrorSegment(segment, id, position));
    const now = Date.now();
    return this.db.writeTransaction(async (transaction) => {
      const [, saved] = await Promise.all([
        transaction.execute(...createStreamStateTable),
        readCursor(transaction, threadId),
      ]);
      if (cursor && isBehind(cursor, saved)) return false;
      await executeAll(transaction, [
        insertMirrorMessage(message, now),
        saveMirrorSegments(message, rows, now),
        cursor
          ? saveStreamCursor(threadId, JSON.stringify(cursor), now)
          : deleteStreamCursor(threadId),
      ]);
      return true;
    });
  }

  /** Null also when it cannot be read; before the first write there is no table of cursors. */
  async loadLocalCopy(threadId: string): Promise<LocalCopy | null> {
    const [row] = await this.db.getAll(...selectResumableMirror(threadId)).catch(() => []);
    const [message] = toThreadMessages(row ? [toLocalMessageRow(row)] : []);
    if (!row || !message) return null;
    const cursor = parseCursor(row.cursor_snapshot);
    return { message, spaceId: String(row.space_id), cursor: cursor?.isResumable ? cursor : null };
  }

  loadCursor(threadId: string): Promise<SavedCursor | null> {
    return readCursor(this.db, threadId).catch(() => null);
  }

  async clearCursor(threadId: string): Promise<void> {
    await this.db.execute(...deleteStreamCursor(threadId)).catch(() => {});
  }

  dropMessage(messageId: string): Promise<void> {
    const statements = deleteMirrorMessages(isMirrorOf(messageId));
    return writeAll(this.db, statements);
  }
}

async function readCursor(db: SqlExecutor, threadId: string): Promise<SavedCursor | null> {
  const [row] = await db.getAll(...selectStreamCursor(threadId));
  return parseCursor(row?.cursor_snapshot);
}

function isBehind(cursor: SavedCursor, saved: SavedCursor | null): boolean {
  return saved?.epochId === cursor.epochId && saved.lastSequence > cursor.lastSequence;
}

function parseCursor(text: unknown): SavedCursor | null {
  return parseRecord(text) as SavedCursor | null;
}

function toMirrorSegment(segment: Segment, replyId: string, position: number): MirrorSegment {
  const { type, messageId = replyId, order = position } = segment;
  const id = segment.segmentId ?? `local:${messageId}:${order}:${type}`;
  return { id, messageId, type, order, content: JSON.stringify(toStoredSegmentContent(segment)) };
}
