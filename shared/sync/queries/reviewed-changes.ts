import {
  escapeLike,
  type Maybe,
  noQuery,
  type Query,
  type Statement,
  sql,
  sqlIfGiven,
} from "./sql.ts";

/** The changes of one file that wait for review. In a storage, paths begin with its prefix. */
export function selectPendingPathChanges(containerId: Maybe, path: Maybe): Query {
  if (!path) return noQuery;
  return sqlIfGiven`
    SELECT tcp.id, tcp.turn_change_id, tcp.thread_id, tcp.space_id, tcp.user_id, tcp.message_id,
      tcp.type, tcp.path, tcp.destination_path, tcp.kind, tcp.status, tcp.change_id,
      tcp.turn_change_status, tcp.computer_id, tcp.container_id, tcp.created_at, tcp.updated_at,
      t.title AS thread_title
    FROM turn_change_paths tcp LEFT JOIN threads t ON t.id = tcp.thread_id
    WHERE tcp.container_id = ${containerId} AND tcp.status = 'pending'
      AND ((tcp.type = 'files' AND tcp.path = ${path})
        OR (tcp.type = 'storage' AND tcp.path LIKE ${`%/${escapeLike(path)}`} ESCAPE '\\'))
    ORDER BY tcp.created_at ASC`;
}

export function selectTurnChangePathStatuses(turnChangeId: string): Statement {
  return sql`SELECT path, status FROM turn_change_paths WHERE turn_change_id = ${turnChangeId}`;
}

export function selectUnsentDecisions(): Statement {
  return sql`
    SELECT id FROM upload_queue WHERE data ->> 'type' IN ('turn_changes', 'turn_change_paths') LIMIT 1`;
}

/** The change with all its paths. */
export function decideTurnChange(id: string, status: string, time: number): Statement[] {
  return [
    sql`UPDATE turn_changes SET status = ${status}, updated_at = ${time} WHERE id = ${id}`,
    sql`
      UPDATE turn_change_paths SET status = ${status}, updated_at = ${time}
      WHERE turn_change_id = ${id}`,
  ];
}

export function decideTurnChangePath(
  turnChangeId: string,
  path: string,
  status: string,
  time: number,
): Statement {
  return sql`
    UPDATE turn_change_paths SET status = ${status}, updated_at = ${time}
    WHERE turn_change_id = ${turnChangeId} AND path = ${path}`;
}

/** For a row whose text has gone with the undo of an earlier turn. */
export function settleTurnChangePath(id: string, time: number): Statement {
  return sql`
    UPDATE turn_change_paths SET status = 'restored', updated_at = ${time}
    WHERE id = ${id} AND status = 'pending'`;
}
