import { randomUUID } from "node:crypto";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../parts.ts";

type Parts = Pick<ServiceParts, "clock" | "database" | "rows" | "settings">;

const titles = [
  "Timetable",
  "The long walk over the hills and back along the river",
  "Mill",
  "Bread for the weekend",
  "Guest book",
  "What the weather does",
  "Notes",
];

/** Pages of the sample sites for the user's bar, and once the folder "Work", in which lies "Inner". */
export function addSampleBookmarks(
  { clock, database, rows, settings }: Parts,
  { userId, spaceId }: { userId: string; spaceId: string },
  count: number,
): void {
  const own = [userId, spaceId];
  const [bar] = database.all(
    "SELECT id FROM bookmarks WHERE user_id = ? AND space_id = ? AND root_kind = 'bar'",
    own,
  );
  if (!bar) return;
  const held = database.all(
    "SELECT title, kind, position FROM bookmarks WHERE user_id = ? AND space_id = ? AND parent_id = ?",
    [...own, String(bar.id)],
  );
  const last = Math.max(0, ...held.map(({ position }) => Number(position)));
  const now = clock.now();
  const bookmark = (parentId: unknown, place: number, fields: SqlRow): SqlRow => ({
    id: randomUUID(),
    user_id: userId,
    space_id: spaceId,
    parent_id: String(parentId),
    position: place * 1024,
    date_added: now + place,
    created_at: now,
    updated_at: now,
    ...fields,
  });
  // Every other site has told no icon.
  const page = (number: number): SqlRow => {
    const site = settings.originOf(number % 2 === 1 ? "one" : "two");
    return {
      kind: "item",
      title: `${titles[(number - 1) % titles.length]} ${number}`,
      url: `${site}/?page=${number}`,
      favicon_url: number % 2 === 1 ? `${site}/icon.svg` : null,
    };
  };
  const pages = (parentId: unknown, length: number, from = 0) =>
    Array.from({ length }, (_, index) => bookmark(parentId, from + index + 1, page(index + 1)));

  const added: SqlRow[] = [];
  const first = Math.ceil(last / 1024);
  if (!held.some(({ title, kind }) => kind === "folder" && title === "Work")) {
    const work = bookmark(bar.id, first + 1, { kind: "folder", title: "Work" });
    const inner = bookmark(work.id, 1, { kind: "folder", title: "Inner" });
    added.push(work, inner, ...pages(work.id, 3, 1), ...pages(inner.id, 2));
  }
  added.push(...pages(bar.id, count, first + 1));
  rows.insertAll("bookmarks", added);
}
