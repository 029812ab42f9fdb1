import type { TestUser } from "#platform/service/sync/testing.ts";
import type { SqlRow } from "#shared/sync/engine.ts";

/** Bookmarks as a user has them, with the newest last. */
export function bookmarkRows({ userId, spaceId }: TestUser, from: number, to: number): SqlRow[] {
  return Array.from({ length: to - from }, (_, index) => {
    const position = from + index;
    return {
      id: crypto.randomUUID(),
      user_id: userId,
      space_id: spaceId,
      kind: "url",
      title: `A page worth reading again, number ${position}`,
      url: `https://example.com/articles/${position}/how-to-read-it`,
      position,
      date_added: 1_790_000_000_000 + position,
      created_at: 1_790_000_000_000 + position,
      updated_at: 1_790_000_000_000 + position,
    };
  });
}

/** Writes rows at the service, as another device of the user would. */
export async function uploadBookmarks(user: TestUser, rows: SqlRow[]) {
  const atOnce = 5000;
  for (let from = 0; from < rows.length; from += atOnce) {
    const ops = rows.slice(from, from + atOnce).map(({ id, ...data }) => {
      return { table: "bookmarks", op: "PUT" as const, id: id as string, data };
    });
    await user.upload(ops);
  }
}
