import type { Page } from "playwright-core";
import { expect } from "vitest";
import type {} from "#shared/runtime/page/page-runtime.ts";

/** Opens the page of a test user, and waits until the database is in step with the service. */
export async function openAs(user: string, page: Page) {
  await page.goto(`/?user=${user}`);
  await page.waitForFunction(() => {
    const { connected, hasSynced } = window.__TOVANE_RUNTIME__?.db.syncStatus ?? {};
    return connected && hasSynced;
  });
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

/** The titles of all bookmarks in the local database. */
export async function bookmarksIn(page: Page): Promise<unknown[]> {
  const rows = await page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.db.getAll("SELECT title FROM bookmarks ORDER BY title"),
  );
  return rows?.map(({ title }) => title) ?? [];
}

export async function waitForUploads(page: Page) {
  const queued = () =>
    page.evaluate(async () => {
      const rows = await window.__TOVANE_RUNTIME__?.db.getAll("SELECT id FROM upload_queue");
      return rows?.length;
    });
  await expect.poll(queued, { timeout: 10_000 }).toBe(0);
}
