/*
 * Reads the changes that turns have made in a space, and the single paths within them, both oldest
 * first. A path row names its change in `turn_change_id` and repeats its thread, message and user,
 * so no join is needed.
 */
import { type Maybe, type Query, sqlIfGiven } from "./sql.ts";

export function selectTurnChanges(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, thread_id, space_id, user_id, message_id, type, change_id, computer_id, item_count,
      revision, manifest_hash, status, created_at, updated_at
    FROM turn_changes WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}

export function selectTurnChangePaths(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, turn_change_id, thread_id, space_id, user_id, message_id, type, path,
      destination_path, kind, status, change_id, turn_change_status, computer_id, container_id,
      created_at, updated_at
    FROM turn_change_paths WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}
