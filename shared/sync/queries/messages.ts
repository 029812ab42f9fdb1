import { messageOrderSql } from "../message-order.ts";
import {
  anyOf,
  type Fragment,
  fragment,
  jsonOrNull,
  type Maybe,
  noQuery,
  type Query,
  type Statement,
  sql,
  sqlIfGiven,
} from "./sql.ts";

export interface SegmentRequest {
  messageId: string;
  orders: readonly number[];
}

const messageOrder: Fragment = { text: messageOrderSql, params: [] };

/**
 * The messages of some turns, or of all, and those that have no turn yet because the service has not
 * seen them. `_segments` holds a message's recent segments and the requested ones, or all of them when
 * it is among `messageIds`.
 */
export function selectThreadWindowMessages(
  threadId: Maybe,
  turnOrders?: readonly number[] | null,
  segmentRequests?: readonly SegmentRequest[] | null,
  messageIds?: readonly Maybe[] | null,
): Query {
  if (!threadId || turnOrders?.length === 0) return noQuery;

  const wholeMessageIds = (messageIds ?? []).filter((id): id is string => Boolean(id));
  const isWanted = anyOf([
    fragment`s.is_recent = 1`,
    ...(segmentRequests ?? [])
      .filter(({ orders }) => orders.length > 0)
      .map(
        ({ messageId, orders }) =>
          fragment`s.message_id = ${messageId} AND s."order" IN (${orders})`,
      ),
    ...(wholeMessageIds.length > 0 ? [fragment`s.message_id IN (${wholeMessageIds})`] : []),
  ]);
  // With an OR between the two kinds, SQLite would go through all messages of the thread.
  const isInWindow = turnOrders
    ? fragment`m.rowid IN (
        SELECT rowid FROM messages WHERE thread_id = ${threadId} AND turn_order IN (${turnOrders})
        UNION ALL
        SELECT rowid FROM messages WHERE thread_id = ${threadId} AND turn_order IS NULL)`
    : fragment`m.thread_id = ${threadId}`;

  return sql`
    SELECT m.id, m.thread_id, m.space_id, m.user_id, m.role, m.sender_agent_id,
      m.global_message_order, m.turn_order, m.reply_to_message_id, m.segment_count, m.model_id,
      m.config, m.files, m.agent_context_snapshot, m.links, m.duration_ms, m.turn_outcome,
      m.finished_at, m.seen_at, m.send_status, m.created_at, 0 AS _is_local_message_cache,
      ${segmentList(fragment`segments s WHERE s.message_id = m.id AND ${isWanted}`)} AS _segments
    FROM messages m WHERE ${isInWindow}
    ORDER BY ${messageOrder}`;
}

/** The local copy of the reply that streams, shaped like a message, until the saved one is there. */
export function selectStreamingMirrorMessage(threadId: Maybe): Query {
  return sqlIfGiven`
    SELECT sm.id, sm.thread_id, sm.space_id, sm.user_id, sm.user_message_id, sm.role,
      NULL AS sender_agent_id, NULL AS global_message_order, NULL AS turn_order,
      sm.user_message_id AS reply_to_message_id, NULL AS segment_count, sm.model_id, NULL AS config,
      sm.files, NULL AS agent_context_snapshot, NULL AS links, NULL AS duration_ms,
      NULL AS turn_outcome, NULL AS finished_at, NULL AS seen_at, NULL AS send_status,
      sm.created_at, 1 AS _is_local_message_cache,
      ${segmentList(fragment`streaming_segments s WHERE s.message_id = sm.id`)} AS _segments
    FROM streaming_messages sm
    WHERE sm.thread_id = ${threadId}
      AND NOT EXISTS (SELECT 1 FROM messages canonical WHERE canonical.id = sm.id)
    ORDER BY sm.created_at DESC LIMIT 1`;
}

/** The local copy of an unfinished reply and its cursor, in one read, so that they agree. */
export function selectResumableMirror(threadId: string): Statement {
  return sql`
    SELECT sm.id, sm.space_id, sm.role, sm.user_message_id AS reply_to_message_id, sm.model_id,
      sm.created_at, state.cursor_snapshot,
      ${segmentList(fragment`streaming_segments s WHERE s.message_id = sm.id`)} AS _segments
    FROM streaming_messages sm JOIN thread_stream_state state USING (thread_id)
    WHERE sm.thread_id = ${threadId} AND sm.id = state.cursor_snapshot ->> 'messageId'
      AND NOT EXISTS (SELECT 1 FROM messages WHERE id = sm.id AND turn_outcome IS NOT NULL)`;
}

/** Sorted before they are gathered: an ORDER BY beside the aggregate would only sort its one row. */
function segmentList(source: Fragment): Fragment {
  return fragment`(
    SELECT json_group_array(json_object('id', id, 'message_id', message_id, 'type', type,
      'content', content, 'order', "order", 'created_at', created_at))
    FROM (SELECT s.* FROM ${source} ORDER BY s."order"))`;
}

export function selectMessageTurnOrder(threadId: Maybe, messageId: Maybe): Query {
  return sqlIfGiven`
    SELECT turn_order FROM messages WHERE thread_id = ${threadId} AND id = ${messageId}`;
}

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

export function selectMessageById(messageId: string): Statement {
  return sql`SELECT * FROM messages WHERE id = ${messageId}`;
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
