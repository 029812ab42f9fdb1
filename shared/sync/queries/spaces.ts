/*
 * Lists the spaces that a user or a computer belongs to, changes a space's name and logo, and
 * reads its tool policies and AI limits. Membership is found by joining one of two tables, chosen
 * by the type of the session.
 */
import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

type SpaceMember = { type: "user"; userId: Maybe } | { type: "computer"; computerId: Maybe };

export function selectSessionSpaces(session: SpaceMember | null | undefined): Query {
  // A missing session also takes this way: its computer id is undefined, so `sqlIfGiven` returns
  // `noQuery`.
  if (session?.type !== "user") return selectComputerSpaces(session?.computerId);
  return sqlIfGiven`
    SELECT s.* FROM spaces s JOIN user_space_memberships usm ON usm.space_id = s.id
    WHERE usm.user_id = ${session.userId} AND s.deleted_at IS NULL ORDER BY s.name ASC`;
}

export function selectComputerSpaces(computerId: Maybe): Query {
  return sqlIfGiven`
    SELECT s.* FROM spaces s JOIN computer_space_memberships csm ON csm.space_id = s.id
    WHERE csm.computer_id = ${computerId} AND s.deleted_at IS NULL ORDER BY s.name ASC`;
}

export function updateSpaceName(spaceId: string, name: string, time: number): Statement {
  return sql`UPDATE spaces SET name = ${name}, updated_at = ${time} WHERE id = ${spaceId}`;
}

/**
 * A null path is bound as NULL and so removes the logo path.
 */
export function updateSpaceLogoPath(spaceId: string, path: string | null, time: number): Statement {
  return sql`UPDATE spaces SET logo_path = ${path}, updated_at = ${time} WHERE id = ${spaceId}`;
}

export function selectToolPolicies(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM tool_policies WHERE space_id = ${spaceId} ORDER BY created_at DESC`;
}

export function selectAiLimits(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM ai_limits WHERE space_id = ${spaceId} ORDER BY counter_type ASC`;
}
