import { isLike } from "./like.ts";
import { fragment, type Maybe, type Query, sqlIfGiven } from "./sql.ts";

// What the palette and the "@" menu look for, and what they list before anything is typed.

/** The row also changes when a thread is renamed or read, which makes it no newer. */
const lastActivity = fragment`COALESCE(last_message_at, created_at)`;

export function selectRecentRootThreads(spaceId: Maybe, userId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, title FROM threads
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND root_thread_id IS NULL
    ORDER BY ${lastActivity} DESC LIMIT 5`;
}

export function searchRootThreads(
  spaceId: Maybe,
  userId: Maybe,
  titlePattern: Maybe,
  limit = 6,
): Query {
  return sqlIfGiven`
    SELECT id, title FROM threads
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND root_thread_id IS NULL
      AND ${isLike(fragment`title`, titlePattern)}
    ORDER BY ${lastActivity} DESC LIMIT ${limit}`;
}

export function selectRecentRootDriveItems(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, path, type, name FROM drive_items
    WHERE space_id = ${spaceId} AND deleted_at IS NULL AND parent_drive_item_id IS NULL
      AND path IS NOT ''
    ORDER BY updated_at DESC LIMIT 5`;
}

/**
 * Looks at the top of the drive and into the given items. Connected accounts have no path. The storage "Files" is
 * shown in the user's language, so the caller says whether that name matches.
 */
export function searchDriveItems(
  spaceId: Maybe,
  pattern: Maybe,
  parentIds: readonly string[] = [],
  findsStorage = false,
): Query {
  const isInReach = fragment`(parent_drive_item_id IS NULL OR parent_drive_item_id IN (${parentIds}))`;
  return sqlIfGiven`
    SELECT id, path, type, name FROM drive_items
    WHERE space_id = ${spaceId} AND deleted_at IS NULL AND path IS NOT '' AND ${isInReach}
      AND (${isLike(fragment`path`, pattern)} OR ${isLike(fragment`name`, pattern)}
        OR (${findsStorage} AND type = 'storage' AND name = 'Files'))
    ORDER BY updated_at DESC LIMIT 8`;
}

export function searchAutomations(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, schedule, schedule_kind, schedule_timezone, run_at, enabled, updated_at
    FROM automations
    WHERE space_id = ${spaceId} AND ${isLike(fragment`name`, pattern)}
    ORDER BY updated_at DESC LIMIT 10`;
}

export function searchSkills(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, description, container_drive_item_id, file_path FROM skills
    WHERE space_id = ${spaceId} AND deleted_at IS NULL
      AND (${isLike(fragment`name`, pattern)} OR ${isLike(fragment`description`, pattern)})
    ORDER BY updated_at DESC LIMIT 6`;
}

export function searchSecretCollections(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, slug, app_id FROM secret_collections
    WHERE space_id = ${spaceId} AND ${isLike(fragment`name`, pattern)}
    ORDER BY LOWER(name) ASC LIMIT 6`;
}

export function searchSecrets(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, service, collection_id, environment_id FROM secrets
    WHERE space_id = ${spaceId}
      AND (${isLike(fragment`name`, pattern)} OR ${isLike(fragment`service`, pattern)})
    ORDER BY updated_at DESC LIMIT 6`;
}
