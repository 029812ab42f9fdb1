import { messageOrderSql } from "../message-order.ts";
import {
  anyOf,
  type Fragment,
  fragment,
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

/** Sorted before they are gathered: an ORDER BY beside the aggregate would only sort its one row. */
export function segmentList(source: Fragment): Fragment {
  return fragment`(
    SELECT json_group_array(json_object('id', id, 'message_id', message_id, 'type', type,
      'content', content, 'order', "order", 'created_at', created_at))
    FROM (SELECT s.* FROM ${source} ORDER BY s."order"))`;
}

export function selectMessageTurnOrder(threadId: Maybe, messageId: Maybe): Query {
  return sqlIfGiven`
    SELECT turn_order FROM messages WHERE thread_id = ${threadId} AND id = ${messageId}`;
}

export function selectMessageById(messageId: string): Statement {
  return sql`SELECT * FROM messages WHERE id = ${messageId}`;
}
