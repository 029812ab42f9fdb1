/*
 * Builds the statements for changing bookmarks: finding those of an address, reading the end of a
 * folder, placing one bookmark there and deleting several. To append, a caller reads the last
 * position first and then passes a higher one to placeBookmark.
 */
import { type Statement, sql } from "./sql.ts";

export function selectBookmarksForUrl(userId: string, spaceId: string, url: string): Statement {
  return sql`
    SELECT * FROM bookmarks
    WHERE user_id = ${userId} AND space_id = ${spaceId} AND url = ${url} AND kind = 'item'`;
}

/**
 * max() over no rows still gives one row, so an empty folder yields a null position, not an empty
 * result.
 */
export function selectLastBookmarkPosition(
  userId: string,
  spaceId: string,
  folderId: string,
): Statement {
  return sql`
    SELECT max(position) AS position FROM bookmarks
    WHERE user_id = ${userId} AND space_id = ${spaceId} AND parent_id = ${folderId}`;
}

export function placeBookmark(
  bookmarkId: string,
  folderId: string,
  position: number,
  time: number,
): Statement {
  return sql`
    UPDATE bookmarks SET parent_id = ${folderId}, position = ${position}, updated_at = ${time}
    WHERE id = ${bookmarkId}`;
}

export function deleteBookmarks(bookmarkIds: readonly string[]): Statement {
  return sql`DELETE FROM bookmarks WHERE id IN (${bookmarkIds})`;
}
