import { segmentList } from "./messages.ts";
import { fragment, type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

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

export function selectStreamCursor(threadId: string): Statement {
  return sql`SELECT cursor_snapshot FROM thread_stream_state WHERE thread_id = ${threadId}`;
}

export function saveStreamCursor(threadId: string, snapshot: string, time: number): Statement {
  return sql`
    INSERT OR REPLACE INTO thread_stream_state (thread_id, cursor_snapshot, updated_at)
    VALUES (${threadId}, ${snapshot}, ${time})`;
}

export interface MirrorMessage {
  id: string;
  threadId: string;
  spaceId: string;
  userId: Maybe;
  userMessageId: Maybe;
  modelId: Maybe;
}

/** A row that is there keeps its values. */
export function insertMirrorMessage(message: MirrorMessage, time: number): Statement {
  const { id, threadId, spaceId, userId, userMessageId, modelId } = message;
  return sql`
    INSERT OR IGNORE INTO streaming_messages (id, thread_id, space_id, user_id, user_message_id,
      role, model_id, created_at)
    VALUES (${id}, ${threadId}, ${spaceId}, ${userId}, ${userMessageId}, 'assistant', ${modelId},
      ${time})`;
}

export interface MirrorSegment {
  id: string;
  messageId: string;
  type: string;
  content: string;
  order: number;
}

/** One statement for any number of them. */
export function saveMirrorSegments(
  { threadId, spaceId, userId }: MirrorMessage,
  segments: readonly MirrorSegment[],
  time: number,
): Statement {
  return sql`
    INSERT OR REPLACE INTO streaming_segments (id, message_id, thread_id, space_id, user_id, type,
      content, "order", created_at)
    SELECT value ->> 'id', value ->> 'messageId', ${threadId}, ${spaceId}, ${userId},
      value ->> 'type', value ->> 'content', value ->> 'order', ${time}
    FROM json_each(${JSON.stringify(segments)})`;
}
