/*
 * Checks that unsaved edits outlast a page, are shared by the views of a file, and end when they
 * are saved. Each test gets one browser, whose database, storage and file are shared by all the
 * pages opened in it. A page is left with `leave` and the next one opened with `openPage`, so
 * whatever the new page knows of an edit has come through those stores.
 */
import { observable, reaction } from "mobx";
import { test as baseTest, expect, onTestFinished, vi } from "vitest";
import { NodeSqlite } from "#platform/sync-engine/node/node-sqlite.ts";
import { prepareTables } from "#platform/sync-engine/tables.ts";
import { until } from "#platform/sync-engine/testing.ts";
import type { SqlValue } from "../../../sync/engine.ts";
import { SYNC_SCHEMA } from "../../../sync/schema.ts";
import { type FakeStores, memoryStorage, testRuntime } from "../../testing.ts";
import { FileContent } from "../file-content.ts";

/** A browser with its storages, and the one text file of a service. */
const test = baseTest.extend("browser", () => {
  // Made once for a test and not for each page, like `stored` and `file` below, so what one page
  // writes is there for the next.
  const sqlite = new NodeSqlite(":memory:");
  prepareTables(sqlite, SYNC_SCHEMA);
  onTestFinished(() => sqlite.close());
  const run = async (sql: string, params?: readonly SqlValue[]) => ({
    rowsAffected: 0,
    ...sqlite.run(sql, params),
  });
  const stored = new Map<string, string>();
  // Tests change this directly to play other writers: a null text answers 404, and being offline
  // makes the read throw as fetch does.
  const file = { text: "one two three" as string | null, isOnline: true };
  const openPage = () => {
    const runtime = testRuntime(
      {
        session: observable({ user: { id: "anna", email: "" } }),
        db: {
          hasEngine: true,
          getAll: async (...query: Parameters<typeof run>) => (await run(...query)).rows,
          execute: run,
        },
        api: {
          drive: {
            driveReadFile: async () => {
              if (!file.isOnline) throw new TypeError("Failed to fetch");
              if (file.text !== null) return new Response(file.text);
              return Response.json({ error: "file_not_found" }, { status: 404 });
            },
          },
          rpc: {
            post: async (_route: string, { json }: { json: { content: string } }) => {
              file.text = json.content;
              return Response.json({ ok: true });
            },
          },
        },
      } as unknown as FakeStores,
      { baseStorage: memoryStorage(stored) },
    );
    const { unsent } = runtime;
    unsent.init();
    onTestFinished(() => unsent.close());
    const open = async () => {
      const config = { spaceId: "s", containerId: "c", filePath: "a.txt" };
      const content = new FileContent(config, runtime);
      // Asked before the load begins, so it tells whether the edit was known without reading the
      // file.
      const wasDirty = content.isDirty;
      void content.load(runtime);
      await until(() => content.loadState === "loaded");
      return { content, wasDirty, runtime };
    };
    /** As when the page is left, or reloaded. */
    const leave = () => {
      // The flush is begun before the close, and its promise is handed on so that a test can wait
      // until the copying is done.
      const copied = unsent.flush();
      unsent.close();
      return copied;
    };
    return { runtime, open, leave };
  };
  return { file, openPage, stored };
});

test.for([
  ["a word", "one 2 three"],
  ["a text of 6 MB", "x".repeat(6_000_000)],
])(
  "%s that is not saved is there after a reload",
  { timeout: 30_000 },
  async ([, text = ""], { browser }) => {
    // The page is left right after the typing, before the 300 ms timer of the edit is due.
    const page = browser.openPage();
    (await page.open()).content.setText(text);
    await page.leave();
    // With the file out of reach, the "one two three" expected as `savedText` has to come from
    // what the first page left behind.
    browser.file.isOnline = false;

    const next = browser.openPage();
    // `open` asks for `isDirty` as soon as the content is made, so the entries have to be back
    // before that.
    await next.runtime.unsent.readBack("anna");
    const { content, wasDirty } = await next.open();
    expect([wasDirty, content.text === text, content.savedText]).toEqual([
      true,
      true,
      "one two three",
    ]);
    browser.file.isOnline = true;
    expect([await content.save(next.runtime), browser.file.text === text]).toEqual([true, true]);

    // A third page shows that saving has removed the stored edit, and not only cleared the state
    // of the second page.
    const last = await browser.openPage().open();
    expect([last.wasDirty, last.content.isDirty, last.content.text === text]).toEqual([
      false,
      false,
      true,
    ]);
  },
);

test("an edit is saved over what others wrote meanwhile only when the user wants that", async ({
  browser,
}) => {
  const page = browser.openPage();
  (await page.open()).content.setText("mine");
  await page.leave();
  // The stored edit belongs to "one two three". A save of "mine" now finds neither of the two
  // texts, which is the case that asks the user.
  browser.file.text = "theirs";

  const { open, runtime } = browser.openPage();
  const ask = vi.spyOn(runtime, "confirm").mockResolvedValue(false);
  const { content } = await open();
  expect([await content.save(runtime), content.text, browser.file.text]).toEqual([
    false,
    "mine",
    "theirs",
  ]);
  // The same save again: after a yes "theirs" is the expected text, the next read finds just that,
  // and "mine" is written.
  ask.mockResolvedValue(true);
  expect([await content.save(runtime), browser.file.text]).toEqual([true, "mine"]);
});

test("two views of a file show one edit, until one saves it", async ({ browser }) => {
  const { open, runtime } = browser.openPage();
  // Both views belong to one page and one runtime, so the edit passes between them without a
  // reload.
  const [{ content: one }, { content: other }] = [await open(), await open()];
  one.setText("one two three four");
  await until(() => other.text === one.text && other.isDirty);
  // Notes each text that `other` changes to during the save. It has to stay empty: falling back to
  // "one two three" before the saved text arrives would be a visible flash.
  const shown = new Set<string>();
  onTestFinished(
    reaction(
      () => other.text,
      (text) => shown.add(text),
    ),
  );
  await one.save(runtime);
  await until(() => !other.isDirty && other.text === "one two three four");
  expect([...shown]).toEqual([]);
});

test("what is typed while another view saves the file outlasts the page", async ({ browser }) => {
  const { leave, open, runtime } = browser.openPage();
  const [{ content: one }, { content: other }] = [await open(), await open()];
  one.setText("one two three four");
  await until(() => other.text === one.text);
  // Newer than what `one` is about to save, so the end of the shared edit must not take it along.
  other.setText("one two three four five");
  await one.save(runtime);
  await leave();
  const next = await browser.openPage().open();
  expect(next.content).toMatchObject({ text: "one two three four five", isDirty: true });
});

test("a file that is closed while it is saved has no edit any more", async ({ browser }) => {
  const { open, runtime } = browser.openPage();
  const { content } = await open();
  content.setText("mine");
  // Makes sure that the edit is stored, so that there is something which the save has to clear
  // away.
  await runtime.unsent.flush();
  const saved = content.save(runtime);
  // The save is still running here, and its end has to remove the edit although the view is gone.
  content.dispose();
  await saved;
  browser.file.text = "theirs";
  const next = await open();
  // An edit left over would show "mine" here and make the content dirty.
  await until(() => next.content.text === "theirs");
  expect([next.wasDirty, next.content.isDirty]).toEqual([false, false]);
});

test("a new file keeps what is typed into it, and a deleted one is not begun anew", async ({
  browser,
}) => {
  browser.file.text = null;
  const page = browser.openPage();
  const { content } = await page.open();
  // A file that was not there from the beginning counts as new: it loads as an empty text, not as
  // an error.
  expect([content.loadState, content.text]).toEqual(["loaded", ""]);
  content.setText("begun");
  await page.leave();
  const next = await browser.openPage().open();
  expect(next.content).toMatchObject({ text: "begun", savedText: "", isDirty: true });

  await next.content.save(browser.openPage().runtime);
  // This time the file has existed, so its absence has to be reported and not taken for a new,
  // empty file.
  browser.file.text = null;
  next.content.refetch();
  await until(() => next.content.loadError === "File not found");

  // It says so until there is something else, also while it is looked for again.
  const states: string[] = [];
  // The reaction does not run at once, so `states` holds only changes made by the load below. Even
  // a short "loading" would be noted.
  onTestFinished(
    reaction(
      () => [next.content.loadState, next.content.text],
      (state) => states.push(state.join()),
    ),
  );
  await next.content.load(next.runtime);
  expect(states).toEqual([]);
});
