/*
 * Reads the extensions of a user in a space, the preferences for them, and the preferences for
 * blocking ads. All are looked up by user and space together, so the same user can have other
 * settings in another space.
 */
import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

export function selectBrowserExtensions(userId: Maybe, spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_extensions WHERE user_id = ${userId} AND space_id = ${spaceId}
    ORDER BY name ASC, created_at ASC`;
}

export function selectExtensionPreferences(userId: Maybe, spaceId: Maybe): Query {
  // Pinned ones come first, as 1 sorts before 0 in descending order. NULLS LAST is needed because
  // SQLite otherwise puts nulls first when ascending, ahead of the extensions that have been given
  // an order.
  return sqlIfGiven`
    SELECT * FROM browser_extension_preferences WHERE user_id = ${userId} AND space_id = ${spaceId}
    ORDER BY pinned DESC, sort_order ASC NULLS LAST, created_at ASC`;
}

export function selectExtensionPreference(
  userId: string,
  spaceId: string,
  browserExtensionId: string,
): Statement {
  return sql`
    SELECT * FROM browser_extension_preferences
    WHERE user_id = ${userId} AND space_id = ${spaceId}
      AND browser_extension_id = ${browserExtensionId}
    LIMIT 1`;
}

export function selectAdblockPreferences(userId: Maybe, spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_adblock_preferences WHERE user_id = ${userId} AND space_id = ${spaceId}
    LIMIT 1`;
}
