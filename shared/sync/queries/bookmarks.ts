/*
 * Reads a user's bookmarks in one space, those without a parent first; equal positions fall back
 * to creation time, then id.
 */
import { type Maybe, type Query, sqlIfGiven } from "./sql.ts";

export function selectBookmarks(userId: Maybe, spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM bookmarks WHERE user_id = ${userId} AND space_id = ${spaceId}
    ORDER BY parent_id NULLS FIRST, position ASC, created_at ASC, id ASC`;
}
