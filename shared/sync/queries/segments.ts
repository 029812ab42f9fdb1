/*
 * Writes the parts of a message as rows of `segments` and reads them back. The insert copies the
 * turn from the message's own row, and the two reads pick out a thread's automation calls, or the
 * texts of one message in their order.
 */
import { isAutomationCallSql } from "../schema/threads.ts";
import { type Fragment, type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/**
 * This condition has no values of its own, so it joins a statement as plain text and binds
 * nothing.
 */
const isAutomationCall: Fragment = { text: isAutomationCallSql, params: [] };

export interface NewSegment {
  id: string;
  messageId: string;
  threadId: string;
  spaceId: string;
  userId: string;
  type: string;
  content: string;
  order: number;
  time: number;
}

/** Comes after its message, whose turn it takes. */
export function insertSegment(segment: NewSegment): Statement {
  const { id, messageId, threadId, spaceId, userId, type, content, order, time } = segment;
  // Without the message's row the subquery gives NULL, and the segment is stored without a turn.
  return sql`
    INSERT INTO segments (id, message_id, thread_id, space_id, user_id, type, content, "order",
      created_at, is_recent, turn_order)
    VALUES (${id}, ${messageId}, ${threadId}, ${spaceId}, ${userId}, ${type}, ${content}, ${order},
      ${time}, 1, (SELECT turn_order FROM messages WHERE id = ${messageId}))`;
}

export function selectAutomationToolSegments(threadId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, message_id, thread_id, type, content, "order", created_at FROM segments
    WHERE thread_id = ${threadId} AND ${isAutomationCall}`;
}

export function selectMessageTextSegments(messageId: string): Statement {
  return sql`
    SELECT content FROM segments WHERE message_id = ${messageId} AND type = 'text' ORDER BY "order"`;
}
