import { fragment, jsonOrNull, type Maybe, type Statement, sql } from "./sql.ts";

export interface NewMessage {
  id: string;
  threadId: string;
  spaceId: string;
  userId: string;
  role: string;
  time: number;
  files?: readonly unknown[] | null;
  modelId?: Maybe;
  senderComputerId?: Maybe;
  agentContextSnapshot?: unknown;
  config?: unknown;
  turnOrder?: number | null;
  sendStatus?: Maybe;
}

export function insertMessage(message: NewMessage): Statement {
  return sql`
    INSERT INTO messages (id, thread_id, space_id, user_id, role, model_id, created_at, files,
      sender_computer_id, agent_context_snapshot, config, turn_order, send_status)
    VALUES (${message.id}, ${message.threadId}, ${message.spaceId}, ${message.userId},
      ${message.role}, ${message.modelId || null}, ${message.time}, ${fileList(message.files)},
      ${message.senderComputerId || null}, ${jsonOrNull(message.agentContextSnapshot)},
      ${jsonOrNull(message.config)}, ${message.turnOrder}, ${message.sendStatus || null})`;
}

/** The config is written only together with a list of files. */
export function updateMessageSendStatus(
  messageId: string,
  sendStatus: string | null,
  files?: readonly unknown[],
  config?: unknown,
): Statement {
  if (!files) return sql`UPDATE messages SET send_status = ${sendStatus} WHERE id = ${messageId}`;
  return sql`
    UPDATE messages SET send_status = ${sendStatus}, files = ${fileList(files)},
      config = COALESCE(${jsonOrNull(config)}, config)
    WHERE id = ${messageId}`;
}

function fileList(files: readonly unknown[] | null | undefined): string | null {
  return files?.length ? JSON.stringify(files) : null;
}

/** The messages from a number on, and those that have none yet. */
export function selectMessagesFromOrder(threadId: string, order: number | null): Statement {
  return sql`
    SELECT id, global_message_order, created_at FROM messages
    WHERE thread_id = ${threadId} AND global_message_order >= ${order}
    UNION ALL
    SELECT id, global_message_order, created_at FROM messages
    WHERE thread_id = ${threadId} AND global_message_order IS NULL`;
}

/** With their segments and their local copies. Run all in one transaction. */
export function deleteMessages(messageIds: readonly string[]): Statement[] {
  const ids = fragment`SELECT value FROM json_each(${JSON.stringify(messageIds)})`;
  return [
    sql`DELETE FROM segments WHERE message_id IN (${ids})`,
    sql`DELETE FROM messages WHERE id IN (${ids})`,
    sql`DELETE FROM streaming_segments WHERE message_id IN (${ids})`,
    sql`DELETE FROM streaming_messages WHERE id IN (${ids})`,
  ];
}
