import type { SqlRow } from "#shared/sync/engine.ts";
import { mergeBookmarks } from "#shared/sync/merge-bookmarks.ts";
import type { ImportedBookmarks } from "#shared/types/browser-import.ts";
import type { ImportParts, ImportPlace, ImportPlan } from "./import-plan.ts";

export function planBookmarks(
  { clock, database, rows }: ImportParts,
  { spaceId, userId }: ImportPlace,
  [bookmarks = {}]: ImportedBookmarks[],
): ImportPlan {
  const owner = { user_id: userId, space_id: spaceId };
  const sql = "SELECT * FROM bookmarks WHERE user_id = ? AND space_id = ?";
  const there = database.all(sql, [userId, spaceId]) as SqlRow[];
  const now = clock.now();
  const { added, moved, ...count } = mergeBookmarks(there, bookmarks, now);
  return {
    counts: { bookmarks: count },
    store() {
      rows.insertAll(
        "bookmarks",
        added.map((row) => ({ ...row, ...owner })),
      );
      for (const { id, position } of moved) {
        rows.write("bookmarks", id, { position, updated_at: now });
      }
    },
  };
}
