import { type Maybe, type Query, sqlIfGiven } from "./sql.ts";

export function selectMembers(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM user_space_memberships WHERE space_id = ${spaceId}`;
}

export function selectPendingInvitations(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM space_invitations WHERE space_id = ${spaceId} AND status = 'pending'`;
}
