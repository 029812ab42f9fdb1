/*
 * Builds the objects that read and write the rows of conversations, all on the same service parts,
 * and hands them out as one bundle.
 */
import type { ServiceParts } from "../../parts.ts";
import type { SyncedRows } from "../../sync/synced-rows.ts";
import { DeletedThreads } from "./deleted-threads.ts";
import { MessageRows } from "./message-rows.ts";
import { ReplyRows } from "./reply-rows.ts";
import { ThreadRows } from "./thread-rows.ts";

/** The rows of conversations, by what they stand for. */
export interface ChatRows {
  synced: SyncedRows;
  threads: ThreadRows;
  messages: MessageRows;
  replies: ReplyRows;
  deletedThreads: DeletedThreads;
}

export function createChatRows(parts: ServiceParts): ChatRows {
  const messages = new MessageRows(parts);
  // Works with the same `MessageRows` that the bundle hands out, which therefore has to be made
  // first.
  const replies = new ReplyRows(parts, messages);
  return {
    synced: parts.rows,
    threads: new ThreadRows(parts),
    messages,
    replies,
    deletedThreads: new DeletedThreads(parts),
  };
}
