import type { SqlRow } from "../../../../sync/engine.ts";
import type { MessageRole, ThreadStatus } from "../../../../types/chat.ts";
import { type MessagingProvider, toMessagingProvider } from "../messaging-provider.ts";
import { isMessageRole } from "../records/vocabulary.ts";

export interface ThreadListItem {
  id: string;
  title: string | null;
  status?: ThreadStatus;
  createdAt: number;
  updatedAt: number;
  lastMessageAt?: number;
  lastMessagePreview: string | null;
  lastMessageRole: MessageRole | null;
  parentThreadId: string | null;
  rootThreadId: string | null;
  visibility: string | null;
  agentId: string | null;
  isMain: boolean;
  archivedAt: number | null;
  messagingProvider: MessagingProvider | null;
}

export function toThreadListItem(row: SqlRow): ThreadListItem {
  const text = (column: string) => (row[column] ?? null) as string | null;
  const time = (column: string) => (row[column] ?? null) as number | null;
  return {
    id: String(row.id),
    title: text("title"),
    status: (text("status") ?? undefined) as ThreadStatus | undefined,
    createdAt: time("created_at") ?? 0,
    updatedAt: time("updated_at") ?? 0,
    lastMessageAt: time("last_message_at") ?? undefined,
    lastMessagePreview: text("last_message_preview"),
    lastMessageRole: isMessageRole(row.last_message_role) ? row.last_message_role : null,
    parentThreadId: text("parent_thread_id"),
    rootThreadId: text("root_thread_id"),
    visibility: text("visibility"),
    agentId: text("agent_id"),
    isMain: row.is_main === 1,
    archivedAt: time("archived_at"),
    messagingProvider: toMessagingProvider(row.messaging_provider),
  };
}

export function lastActivityOf(item: ThreadListItem): number {
  return item.lastMessageAt ?? item.createdAt;
}

export function newestFirst(a: ThreadListItem, b: ThreadListItem): number {
  return lastActivityOf(b) - lastActivityOf(a);
}
