/*
 * Clears away the local copies of streamed messages and the cursors of their streams. The
 * conditions here are fragments on the alias `sm`, so they fit into `deleteMirrorMessages`, which
 * supplies that alias.
 */
import { type Fragment, fragment, type Statement, sql } from "./sql.ts";

export const createStreamStateTable = sql`
  CREATE TABLE IF NOT EXISTS thread_stream_state (
    thread_id TEXT PRIMARY KEY, cursor_snapshot TEXT NOT NULL, updated_at INTEGER NOT NULL)`;

export function deleteStreamCursor(threadId: string): Statement {
  return sql`DELETE FROM thread_stream_state WHERE thread_id = ${threadId}`;
}

/** The condition is one on `streaming_messages sm`. */
export function deleteMirrorMessages(condition: Fragment): Statement[] {
  // Both deletes look the ids up anew, so the segments must go first: once the messages are gone,
  // the subquery finds no ids and their segments would stay behind.
  const ids = fragment`SELECT sm.id FROM streaming_messages sm WHERE ${condition}`;
  return [
    sql`DELETE FROM streaming_segments WHERE message_id IN (${ids})`,
    sql`DELETE FROM streaming_messages WHERE id IN (${ids})`,
  ];
}

/**
 * A saved message without segments does not count yet, as its content would vanish along with the
 * mirror.
 */
const hasSavedTwin = fragment`
  EXISTS (SELECT 1 FROM messages WHERE id = sm.id)
  AND EXISTS (SELECT 1 FROM segments WHERE message_id = sm.id)`;

const threadStreams = fragment`
  EXISTS (SELECT 1 FROM threads WHERE id = sm.thread_id AND status = 'streaming')`;

/** After an answer to the agent, the next run is copied before the thread's row says "streaming". */
const threadGoesOn = fragment`
  EXISTS (SELECT 1 FROM threads WHERE id = sm.thread_id AND desired_stream = 'running')`;

export const isReplacedMirror = fragment`
  ${hasSavedTwin} AND NOT ${threadStreams} AND NOT ${threadGoesOn}`;

export const selectReplacedMirrors = sql`
  SELECT sm.id FROM streaming_messages sm WHERE ${isReplacedMirror}`;

export function isMirrorOf(messageId: string): Fragment {
  return fragment`sm.id = ${messageId}`;
}

export function isSavedMirrorIn(threadId: string): Fragment {
  return fragment`sm.thread_id = ${threadId} AND ${hasSavedTwin}`;
}

/**
 * The time itself is included. No saved twin is needed here, and a wish to go on running does not
 * protect the mirror.
 */
export function isMirrorAbandonedBy(time: number): Fragment {
  return fragment`sm.created_at <= ${time} AND NOT ${threadStreams}`;
}

export const deleteStaleCursors = sql`
  DELETE FROM thread_stream_state
  WHERE NOT EXISTS (SELECT 1 FROM threads WHERE id = thread_id AND status = 'streaming')`;
