/*
 * Two journeys in which tabs of one browser context share local data. In the first, one tab
 * watches a drive item and a thread while a second tab sweeps persisted subscriptions; the watches
 * must survive until the first tab closes and be gone some sweeps later. In the second, two tabs
 * open the same database file with different columns, and both must be able to write to it.
 * Helpers pass ids and SQL into the page as arguments, since page code can't see the test's
 * variables.
 */
import type { Page } from "playwright-core";
import { expect, inject } from "vitest";
import { signIn as signInElsewhere } from "#platform/service/sync/testing.ts";
import type { SyncDatabase, SyncEngineModule } from "#shared/sync/engine.ts";
import { waitForRows } from "../../helpers/page/local-database.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

declare global {
  interface Window {
    /**
     * Carries the opened database from one evaluate call to the next: open sets it, run reads it.
     */
    journeyDatabase?: SyncDatabase;
  }
}

journey(
  "what a tab watches stays while it is open, whatever other tabs sweep",
  async ({ context, page, expect }) => {
    const user = await signInElsewhere(inject("serviceUrl"), "watcher");
    const { userId: user_id, spaceId: space_id } = user;
    const [itemId, threadId] = [crypto.randomUUID(), crypto.randomUUID()];
    // The id stays the same, so a new upload changes the path of one row, and finding that path
    // proves that this upload has arrived.
    const putItem = (path: string) =>
      user.upload([
        { op: "PUT", table: "drive_items", id: itemId, data: { space_id, type: "file", path } },
      ]);
    await putItem("first");
    // The drive is on every device anyway; a subthread is there only while it is subscribed.
    const thread = { title: "Old", space_id, user_id, agent_id: "a", parent_thread_id: "p" };
    await user.upload([{ op: "PUT", table: "threads", id: threadId, data: thread }]);
    const selectThread = `SELECT id FROM threads WHERE id = '${threadId}'`;

    await signIn(page, { email: user.email });
    await page.evaluate(
      async ([space, id, thread_id]) => {
        const watch = (definition: string, params: Record<string, string>) =>
          window.__TOVANE_RUNTIME__?.sync
            .watch(definition, {
              intent: "foreground",
              scope: () => ({ type: "space", id: space }),
              params: () => params,
            })
            .waitForFirstSync();
        // Both must have synced once before the second tab sweeps, or the sweep could run before
        // there is anything to keep.
        await Promise.all([watch("driveItemById", { id }), watch("threadMeta", { thread_id })]);
      },
      [space_id, itemId, threadId] as const,
    );

    const second = await context.newPage();
    await openSignedIn(second);
    /** Does what a page does every 15 s, and waits for the service's next answer. */
    const sweep = async (path: string) => {
      await second.evaluate(() =>
        window.__TOVANE_RUNTIME__?.sync.reconcilePersistedSubscriptions(),
      );
      await putItem(path);
      await waitForRows(second, 1, `SELECT id FROM drive_items WHERE path = '${path}'`);
    };
    await sweep("second");
    // The page may hold other explicit subscriptions too, so the list is checked for these two
    // names and not for equality.
    expect(await subscribedIn(page)).toEqual(
      expect.arrayContaining(["drive_item_by_id", "thread_meta"]),
    );
    await waitForRows(page, 1, selectThread);

    await page.close();
    await expect
      .poll(async () => {
        // A path that was used before would already be in the local database, and the wait in
        // sweep would end without a new answer.
        await sweep(crypto.randomUUID());
        return subscribedIn(second);
      })
      .not.toContain("drive_item_by_id");
    // The thread row leaves with its subscription, which the drive item could not show.
    await waitForRows(second, 0, selectThread);
  },
);

function subscribedIn(page: Page) {
  return page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.db
      .streamSubscriptionStats()
      .filter(({ hasExplicitSubscription }) => hasExplicitSubscription)
      .map(({ name }) => name),
  );
}

journey(
  "a tab with a newer schema gets the database from an older one",
  async ({ context, page }) => {
    const newer = await context.newPage();
    await signIn(page);
    await openSignedIn(newer);
    const open = (tab: Page, columns: Record<string, "text">) =>
      tab.evaluate((given) => {
        // The page has no import of the class, so it is taken from the engine that already runs
        // there.
        const Database = window.__TOVANE_RUNTIME__?.db.engine
          .constructor as SyncEngineModule["SyncDatabase"];
        window.journeyDatabase = new Database({
          schema: { notes: { columns: given, indexes: {}, localOnly: true } },
          database: { dbFilename: "notes.db" },
          flags: { enableMultiTabs: false },
        });
        return window.journeyDatabase.init();
      }, columns);
    const run = (tab: Page, sql: string) =>
      tab.evaluate((given) => window.journeyDatabase?.getAll(given), sql);

    await open(page, { title: "text" });
    await run(page, "INSERT INTO notes (id) VALUES ('before')");
    await open(newer, { title: "text", colour: "text" });
    await run(newer, "INSERT INTO notes (id, colour) VALUES ('newer', 'red')");
    // The older tab writes once more after the newer one has added its column, so it must have
    // kept a working connection.
    await run(page, "INSERT INTO notes (id) VALUES ('older')");
    await newer.close();
    // The three rows are "before", "newer" and "older", read through the older tab after the newer
    // one has closed.
    expect(await run(page, "SELECT id FROM notes")).toHaveLength(3);
  },
);
