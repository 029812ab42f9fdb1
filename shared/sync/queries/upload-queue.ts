import { type Statement, sql } from "./sql.ts";

/** The rows that wait for their upload, each once; `thread_id` only for a message that is new. */
export function selectWaitingRows(): Statement {
  return sql`
    SELECT data ->> 'type' AS name, data ->> 'id' AS id,
      max(iif(data ->> 'op' = 'PUT', data -> 'data' ->> 'thread_id', NULL)) AS thread_id
    FROM upload_queue GROUP BY 1, 2`;
}
