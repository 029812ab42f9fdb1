import { type Maybe, type Statement, sql } from "./sql.ts";

export function updateThreadModel(threadId: string, modelId: Maybe, time: number): Statement {
  return sql`UPDATE threads SET model_id = ${modelId}, updated_at = ${time} WHERE id = ${threadId}`;
}

export function clearThreadPlan(threadId: string, time: number): Statement {
  return sql`UPDATE threads SET plan_container_drive_item_id = NULL, plan_file_path = NULL,
    updated_at = ${time} WHERE id = ${threadId}`;
}

export function updateThreadMode(threadId: string, mode: string, time: number): Statement {
  return sql`UPDATE threads SET mode = ${mode}, updated_at = ${time} WHERE id = ${threadId}`;
}

/**
 * Only changes are uploaded, and the "running" that stands here may have ended at the service by the
 * time this arrives. So the column is emptied first. Run both in one transaction.
 */
export function requestThreadTurn(threadId: string, time: number): Statement[] {
  return [
    sql`UPDATE threads SET desired_stream = NULL WHERE id = ${threadId} AND desired_stream = 'running'`,
    sql`UPDATE threads SET desired_stream = 'running', updated_at = ${time} WHERE id = ${threadId}`,
  ];
}

/** After an edit. The summary told of messages that are gone; without a turn the bounds stay. */
export function truncateThread(threadId: string, lastTurn: number | null, time: number): Statement {
  return sql`
    UPDATE threads SET rolling_summary = NULL, summary_up_to_message_id = NULL, updated_at = ${time},
      newest_turn_order = COALESCE(${lastTurn}, newest_turn_order),
      oldest_turn_order = COALESCE(MIN(oldest_turn_order, ${lastTurn}), oldest_turn_order, ${lastTurn})
    WHERE id = ${threadId}`;
}
