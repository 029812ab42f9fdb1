/*
 * Reads computers, their memberships in spaces, and the sessions that run on them. A computer
 * belongs to a space through computer_space_memberships, not through a column of its own, so
 * queries by space go through that table.
 */
import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/**
 * The label and config are those of the membership, so one computer can carry different ones in
 * two spaces. The alias keeps this config apart from the columns of the computer.
 */
export function selectSpaceComputers(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT c.*, csm.label, csm.config AS membership_config
    FROM computers c JOIN computer_space_memberships csm ON csm.computer_id = c.id
    WHERE csm.space_id = ${spaceId} AND c.deleted_at IS NULL ORDER BY c.created_at ASC`;
}

export function selectComputerById(computerId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM computers WHERE id = ${computerId} AND deleted_at IS NULL`;
}

export function selectMembershipId(computerId: string, spaceId: string): Statement {
  return sql`
    SELECT id FROM computer_space_memberships
    WHERE computer_id = ${computerId} AND space_id = ${spaceId} LIMIT 1`;
}

export function selectTerminalSessions(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM terminal_sessions WHERE space_id = ${spaceId} ORDER BY created_at DESC`;
}

export function selectTerminalSessionTarget(sessionId: string): Statement {
  return sql`SELECT computer_id, shell, cwd FROM terminal_sessions WHERE id = ${sessionId} LIMIT 1`;
}

/** The sessions of the space, and those of every computer that is a member of it. */
export function selectLiveSessions(spaceId: Maybe): Query {
  // The left join keeps sessions whose computer has no membership. If a session belongs to this
  // space and its computer is a member of three, the join yields three matching rows, which
  // DISTINCT folds into one.
  return sqlIfGiven`
    SELECT DISTINCT ls.* FROM live_sessions ls
    LEFT JOIN computer_space_memberships csm ON csm.computer_id = ls.computer_id
    WHERE ls.space_id = ${spaceId} OR csm.space_id = ${spaceId} ORDER BY ls.created_at ASC`;
}
