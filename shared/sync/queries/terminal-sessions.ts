/*
 * Adds and removes terminal sessions by their id. A new one belongs to a user, has its `name`
 * stored in the `shell` column, and gets NULL for a missing `cwd` or `name`.
 */
import { type Statement, sql } from "./sql.ts";

export function insertTerminalSession(
  session: { id: string; spaceId: string; computerId: string; cwd?: string; name?: string },
  now: number,
): Statement {
  const { id, spaceId, computerId, cwd, name } = session;
  return sql`
    INSERT INTO terminal_sessions
      (id, space_id, computer_id, cwd, shell, owner_type, created_at, updated_at)
    VALUES (${id}, ${spaceId}, ${computerId}, ${cwd}, ${name}, 'user', ${now}, ${now})`;
}

export function deleteTerminalSession(sessionId: string): Statement {
  return sql`DELETE FROM terminal_sessions WHERE id = ${sessionId}`;
}
