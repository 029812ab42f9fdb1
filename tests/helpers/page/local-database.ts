import type { Page } from "playwright-core";
import type {} from "#shared/runtime/platforms/page-runtime.ts";

/** Before its database is open, a page writes nothing and says nothing of it. */
export async function waitForSync(page: Page) {
  const isInStep = () => {
    const { connected, hasSynced } = window.__TOVANE_RUNTIME__?.db.syncStatus ?? {};
    return connected && hasSynced;
  };
  // By default it would ask in each frame, and so have the whole start drawn in sixty frames a second.
  await page.waitForFunction(isInStep, null, { polling: 100 });
}

/** Adds a bookmark for each title, one after the other. */
export function addBookmarks(page: Page, titles: string[]): Promise<void> {
  return page.evaluate(async (given) => {
    const { db } = window.__TOVANE_RUNTIME__ ?? {};
    const [member] =
      (await db?.getAll("SELECT user_id, space_id FROM user_space_memberships")) ?? [];
    for (const [position, title] of given.entries()) {
      const place = { kind: "url", position, date_added: 0 };
      await db?.insert("bookmarks", { id: crypto.randomUUID(), ...member, ...place, title });
    }
  }, titles);
}

/** All but the root folders, which each user has from the start. */
export const selectBookmarkTitles =
  "SELECT title FROM bookmarks WHERE root_kind IS NULL ORDER BY title";

/** The titles of all bookmarks in the local database. */
export async function bookmarksIn(page: Page): Promise<unknown[]> {
  const rows = await page.evaluate(
    (select) => window.__TOVANE_RUNTIME__?.db.getAll(select),
    selectBookmarkTitles,
  );
  return rows?.map(({ title }) => title) ?? [];
}

/** Follows a live query until it has so many rows. */
export function waitForRows(page: Page, count: number, sql: string): Promise<void> {
  return page.evaluate(
    ([expected, query]) =>
      new Promise<void>((resolve) => {
        const check = (rows: unknown[]) => rows.length === expected && resolve();
        window.__TOVANE_RUNTIME__?.db.watchRows(query, [], check, (deliver) => deliver());
      }),
    [count, sql] as const,
  );
}

export const waitForUploads = (page: Page) => waitForRows(page, 0, "SELECT id FROM upload_queue");

/** Puts rows into the local database as if sync had brought them. */
export function addLocalRows(page: Page, table: string, rows: object[]): Promise<void> {
  const columns = Object.keys(rows[0] ?? {});
  const values = columns.map((column) => `value ->> '${column}'`);
  const sql = `INSERT INTO ${table} (${columns}) SELECT ${values} FROM json_each(?)`;
  return changeLocalRows(page, sql, JSON.stringify(rows));
}

/** Runs a statement on the local database, and the service hears nothing of it. */
export function changeLocalRows(page: Page, sql: string, ...params: string[]): Promise<void> {
  return page.evaluate(
    async ([statement, values]) => {
      await window.__TOVANE_RUNTIME__?.db.writeTransaction(async (transaction) => {
        const [queued] = await transaction.getAll("SELECT max(id) AS id FROM upload_queue");
        await transaction.execute(statement, values);
        await transaction.execute("DELETE FROM upload_queue WHERE id > ?", [queued?.id ?? 0]);
      });
    },
    [sql, params] as const,
  );
}

export async function hasDatabase(page: Page, { userId }: { userId: string }): Promise<boolean> {
  return page.evaluate(async (id) => {
    const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle("sync-engine");
    for await (const name of folder.keys()) if (name.includes(id)) return true;
    return false;
  }, userId);
}

/** Spoils the database as a failing disk would, from a page that does not have it open. */
export function breakDatabase(page: Page, { userId }: { userId: string }): Promise<void> {
  return page.evaluate(async (id) => {
    const spoil = async (folder: FileSystemDirectoryHandle) => {
      for await (const entry of folder.values()) {
        if (entry instanceof FileSystemDirectoryHandle) await spoil(entry);
        else {
          // The storage's own notes on the file stand in front of it.
          const writer = await (entry as FileSystemFileHandle).createWritable({
            keepExistingData: true,
          });
          await writer.write({ type: "write", position: 4096, data: "spoilt ".repeat(2000) });
          await writer.close();
        }
      }
    };
    const storage = await navigator.storage.getDirectory();
    const databases = await storage.getDirectoryHandle("sync-engine");
    for await (const [name, entry] of databases.entries()) {
      if (name.includes(id)) await spoil(entry as FileSystemDirectoryHandle);
    }
  }, userId);
}
