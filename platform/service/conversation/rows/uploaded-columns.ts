import type { SqlRow } from "#shared/sync/engine.ts";
import { DEFAULT_THREAD_TITLE } from "#shared/types/chat.ts";
import { pickColumns } from "../../sync/synced-rows.ts";
import type { RowUpload } from "../../sync/upload-rules.ts";
import type { ChatRows } from "./chat-rows.ts";

/** What stays as it is, whatever a client has written: only the service changes it once a row is here. */
const keptColumns = {
  threads: [
    "space_id",
    "status",
    "error_text",
    "oldest_turn_order",
    "newest_turn_order",
    "last_message_at",
    "last_message_preview",
    "last_message_role",
    "file_undo_message_id",
    "file_undo_change_ids",
    // Clients empty them with each edit. What an edit leaves true of a summary still holds.
    "rolling_summary",
    "summary_up_to_message_id",
  ],
  messages: ["thread_id", "space_id", "role", "global_message_order", "turn_order", "seen_at"],
  segments: ["message_id", "thread_id", "space_id", "turn_order", "is_recent"],
};

type Amended = SqlRow | "ignore";

/** What an uploaded row of a conversation becomes, which may join one that a post has made. */
export function amendUploadedRow(
  rows: ChatRows,
  upload: RowUpload,
  after: SqlRow,
  now: number,
): Amended {
  if (upload.table === "threads") return amendThread(rows, upload, after);
  if (upload.table === "messages") return amendMessage(rows, upload, after);
  if (upload.table === "segments") return amendSegment(rows, upload, after);
  if (upload.table === "thread_user_state") return amendReadState(upload, after, now);
  return after;
}

function amendThread(rows: ChatRows, { op, before }: RowUpload, after: SqlRow): Amended {
  if (!before) return rows.deletedThreads.find(after) ?? after;
  const row = { ...after, ...pickColumns(before, keptColumns.threads) };
  if (op !== "PUT") return row;
  // The row as the client first wrote it, before all that has happened here since.
  return {
    ...row,
    title: after.title === DEFAULT_THREAD_TITLE ? (before.title ?? null) : (after.title ?? null),
    desired_stream: after.desired_stream ?? before.desired_stream ?? null,
    sidebar_slot: after.sidebar_slot ?? before.sidebar_slot ?? null,
  };
}

function amendMessage(rows: ChatRows, { id, before }: RowUpload, after: SqlRow): Amended {
  if (before?.role === "assistant") return "ignore";
  if (before) {
    const files = after.files ?? before.files ?? null;
    return { ...after, ...pickColumns(before, keptColumns.messages), files };
  }
  const threadId = String(after.thread_id);
  // An edit has replaced it, or its thread was deleted, while it was on its way.
  if (rows.synced.hasKnown("messages", id) || isDeleted(rows, "threads", threadId)) return "ignore";
  if (after.role !== "user") return after;
  const numbers = rows.messages.nextNumbers(threadId);
  const { turn_order } = after;
  const isEdit = typeof turn_order === "number" && Number.isInteger(turn_order) && turn_order > 0;
  return { ...after, ...numbers, ...(isEdit && { turn_order }), seen_at: null };
}

function amendSegment(rows: ChatRows, { before }: RowUpload, after: SqlRow): Amended {
  const messageId = String((before ?? after).message_id);
  const message = rows.synced.read("messages", messageId);
  if (!message) {
    const isOrphan =
      isDeleted(rows, "messages", messageId) || isDeleted(rows, "threads", String(after.thread_id));
    return isOrphan ? "ignore" : after;
  }
  if (message.role === "assistant" && message.segment_count !== null) return "ignore";
  if (before) return { ...after, ...pickColumns(before, keptColumns.segments) };
  return {
    ...after,
    ...pickColumns(message, ["thread_id", "turn_order"]),
    is_recent: after.is_recent ?? 1,
  };
}

/** A device that was offline brings an earlier time than others have since, and one whose clock is ahead a later one than now. */
function amendReadState({ before }: RowUpload, after: SqlRow, now: number): Amended {
  const times = [before, after].map((row) => Number(row?.last_read_at ?? 0));
  return { ...after, last_read_at: Math.min(now, Math.max(...times)) };
}

function isDeleted({ synced }: ChatRows, table: "threads" | "messages", id: string): boolean {
  return !synced.read(table, id) && synced.hasKnown(table, id);
}
