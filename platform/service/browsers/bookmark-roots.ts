import { randomUUID } from "node:crypto";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";

/** By their kinds. */
const rootTitles = {
  bar: "Bookmarks bar",
  other: "Other bookmarks",
  mobile: "Mobile bookmarks",
};

/** The folders that hold all bookmarks. Each member of a space has their own, and keeps them after leaving. */
export class BookmarkRoots {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly clock: Clock,
  ) {}

  /** Memberships from before there were bookmarks get theirs. */
  addMissing(): void {
    const members = this.database.all(
      `SELECT space_id, user_id FROM user_space_memberships AS member WHERE NOT EXISTS (
         SELECT 1 FROM bookmarks WHERE user_id = member.user_id AND space_id = member.space_id
           AND parent_id IS NULL AND root_kind IS NOT NULL)`,
    );
    this.database.transaction(() => {
      for (const { space_id, user_id } of members) this.add(String(space_id), String(user_id));
    });
  }

  add(spaceId: string, userId: string): void {
    const known = this.database.all(
      "SELECT root_kind FROM bookmarks WHERE user_id = ? AND space_id = ? AND parent_id IS NULL",
      [userId, spaceId],
    );
    const now = this.clock.now();
    for (const [index, [kind, title]] of Object.entries(rootTitles).entries()) {
      if (known.some(({ root_kind }) => root_kind === kind)) continue;
      this.rows.write("bookmarks", randomUUID(), {
        user_id: userId,
        space_id: spaceId,
        kind: "folder",
        root_kind: kind,
        title,
        position: (index + 1) * 1024,
        date_added: now,
        created_at: now,
        updated_at: now,
      });
    }
  }
}
