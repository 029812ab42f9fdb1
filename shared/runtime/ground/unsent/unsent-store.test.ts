/*
 * Plays browser crashes, several windows and a refusing database against the unsent store. Each
 * test gets one in-memory SQLite database and one map that acts as local storage. Each opened page
 * is a runtime of its own over both, so two pages can stand for two windows, or for the page
 * before and after a crash. A copy of the map made early plays a disk that lagged behind. Tests
 * await `readBack` before they judge what came back, and `flush` to have the copies written
 * without waiting.
 */
import { observable, runInAction } from "mobx";
import { test as baseTest, expect, onTestFinished, vi } from "vitest";
import { NodeSqlite } from "#platform/sync-engine/node/node-sqlite.ts";
import { prepareTables } from "#platform/sync-engine/tables.ts";
import type { SqlValue } from "../../../sync/engine.ts";
import { SYNC_SCHEMA } from "../../../sync/schema.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import type { RuntimeStorage } from "../storage/runtime-storage.ts";

interface Draft {
  text: string;
}

/** A browser whose local storage and database lie on the disk of their own. */
const test = baseTest.extend("browser", () => {
  const sqlite = new NodeSqlite(":memory:");
  prepareTables(sqlite, SYNC_SCHEMA);
  onTestFinished(() => sqlite.close());
  // Being async, it turns an exception from SQLite into a rejected promise.
  const run = async (sql: string, params?: readonly SqlValue[]) => sqlite.run(sql, params);
  const stored = new Map<string, string>();
  // By default the pages of a test share one map. `init` starts a `readBack` for "anna" without
  // awaiting it, so a test that needs the outcome calls `readBack` itself.
  const openPage = (storage: RuntimeStorage = memoryStorage(stored)) => {
    const session = observable({ user: { id: "anna", email: "" } });
    const db = {
      hasEngine: true,
      getAll: async (...query: Parameters<typeof run>) => (await run(...query)).rows,
      execute: async (...query: Parameters<typeof run>) => ({
        ...(await run(...query)),
        rowsAffected: 0,
      }),
    };
    const runtime = testRuntime({ session, db }, { baseStorage: storage });
    const { unsent } = runtime;
    unsent.init();
    onTestFinished(() => unsent.close());
    return {
      unsent,
      drafts: unsent.entriesOf<Draft>("anna", "drafts"),
      // The new id triggers the store's reaction, which leaves the copies of one user and reads
      // those of the next.
      signInAs: (id: string) => runInAction(() => Object.assign(session, { user: { id } })),
    };
  };
  /** Local storage as the disk has it from now on, whatever is written later. */
  const storageOnDisk = () => memoryStorage(new Map(stored));
  return { stored, openPage, storageOnDisk, run };
});

const textsOf = ({ drafts }: { drafts: { ids(): string[]; get(id: string): Draft | undefined } }) =>
  Object.fromEntries(drafts.ids().map((id) => [id, drafts.get(id)?.text]));

test("what local storage had not on the disk when the browser died is there again", async ({
  browser,
}) => {
  const { drafts, unsent } = browser.openPage();
  await unsent.readBack("anna");
  drafts.put("continued", { text: "one" });
  drafts.put("sent", { text: "sent" });
  await unsent.flush();
  // The snapshot still has "one" and the entry "sent". The three changes below reach only the live
  // map and the database.
  const onDisk = browser.storageOnDisk();
  drafts.put("continued", { text: "one two" });
  drafts.put("begun", { text: "three" });
  drafts.remove("sent");
  await unsent.flush();

  const next = browser.openPage(onDisk);
  const told: string[] = [];
  // The found text is in its place by then, so the listener gets no argument and reads the entry
  // itself.
  next.drafts.onFound("continued", () => told.push(next.drafts.get("continued")?.text ?? ""));
  await next.unsent.readBack("anna");
  // "sent" stays away because a removal is a state too, dated later than the text on the disk.
  expect(textsOf(next)).toEqual({ continued: "one two", begun: "three" });
  expect(told).toEqual(["one two"]);
});

test("what is typed before the lost text is found stands beside it", async ({ browser }) => {
  const onDisk = browser.storageOnDisk();
  const { drafts, unsent } = browser.openPage();
  await unsent.readBack("anna");
  drafts.put("t", { text: "lost" });
  await unsent.flush();

  const next = browser.openPage(onDisk);
  const recovered: unknown[] = [];
  next.drafts.onFound("t", (draft) => recovered.push(draft));
  // Nothing is awaited between opening the page and this put, so the new text is there before an
  // answer of the database can be handled.
  next.drafts.put("t", { text: "new" });
  await next.unsent.readBack("anna");
  expect([recovered, textsOf(next)]).toEqual([[{ text: "lost" }], { t: "new" }]);
});

test("what is written after the clock was set back outlasts the copies that are dated later", async ({
  browser,
}) => {
  // Only `Date` is faked; real timers go on.
  vi.useFakeTimers({ toFake: ["Date"], now: 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  const onDisk = browser.storageOnDisk();
  const first = browser.openPage();
  const other = browser.openPage();
  await Promise.all([first.unsent.readBack("anna"), other.unsent.readBack("anna")]);
  const ids = ["sent", "sent in another window", "sent before", "lost"];
  for (const id of ids) first.drafts.put(id, { text: "old" });
  await first.unsent.flush();
  for (const id of ids.slice(0, 3)) first.drafts.remove(id);
  const key = `${first.unsent.prefixOf("anna")}drafts:sent in another window`;
  // No storage event passes between these pages, so the test reports the removal to the second one
  // by hand.
  other.unsent.followStorage(key, first.unsent.stateOf(key));
  await first.unsent.flush();

  // The clock falls back by 3,599 seconds. Dated by the clock alone, a write would get 1_000 and
  // lose to the old states. After a state known to be of 3_600_001, `write` takes 3_600_002
  // instead.
  vi.setSystemTime(1_000);
  first.drafts.put("sent", { text: "new" });
  other.drafts.put("sent in another window", { text: "new" });
  await Promise.all([first.unsent.flush(), other.unsent.flush()]);
  const next = browser.openPage(onDisk);
  // Written before the copies are awaited, so these puts cannot count on knowing the later dates
  // in the database.
  for (const id of ["sent before", "lost"]) next.drafts.put(id, { text: "new" });
  await next.unsent.readBack("anna");
  await next.unsent.flush();

  // This page opens on the live map, which `next` never wrote to. The new texts of "sent before"
  // and "lost" can therefore come only from the database.
  const last = browser.openPage();
  await last.unsent.readBack("anna");
  expect(textsOf(last)).toEqual(Object.fromEntries(ids.map((id) => [id, "new"])));
});

test("local storage that is newer than its copy holds, and is copied", async ({ browser }) => {
  const { drafts, unsent } = browser.openPage();
  await unsent.readBack("anna");
  drafts.put("kept", { text: "one" });
  drafts.put("sent", { text: "two" });
  await unsent.flush();
  // Neither change is flushed, so the copies still say "one" and "two" while local storage is
  // ahead.
  drafts.put("kept", { text: "newest" });
  drafts.remove("sent");

  const next = browser.openPage();
  await next.unsent.readBack("anna");
  expect(textsOf(next)).toEqual({ kept: "newest" });
  await next.unsent.flush();
  // With a storage of its own, this page can show only what the copies hold.
  const afterCrash = browser.openPage(memoryStorage());
  await afterCrash.unsent.readBack("anna");
  expect(textsOf(afterCrash)).toEqual({ kept: "newest" });
});

test("a full local storage costs nothing", async ({ browser }) => {
  // A `set` that stores nothing plays the full storage. The store reads the key back, finds no
  // match and keeps the state in memory.
  const page = browser.openPage({ ...memoryStorage(), set() {} });
  await page.unsent.readBack("anna");
  page.drafts.put("t", { text: "much" });
  expect(textsOf(page)).toEqual({ t: "much" });
  await page.unsent.flush();
  const next = browser.openPage();
  await next.unsent.readBack("anna");
  expect(textsOf(next)).toEqual({ t: "much" });
});

test("what the database refuses is copied once it can be written", async ({ browser }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  const { drafts, unsent } = browser.openPage();
  await unsent.readBack("anna");
  // Makes each insert into the table fail until the trigger is dropped.
  await browser.run(
    "CREATE TRIGGER full BEFORE INSERT ON unsent_entries BEGIN SELECT RAISE(ABORT, 'full'); END",
  );
  drafts.put("t", { text: "kept" });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(warn).toHaveBeenCalledOnce();
  await browser.run("DROP TRIGGER full");
  // No further put or flush: the copy has to be made by a timer.
  await vi.advanceTimersByTimeAsync(5_000);
  expect((await browser.run("SELECT id FROM unsent_entries")).rows).toHaveLength(1);
});

test("entries reach the database of their own user only", async ({ browser }) => {
  const { drafts, unsent, signInAs } = browser.openPage();
  await unsent.readBack("anna");
  drafts.put("t", { text: "Anna's" });
  signInAs("ben");
  await unsent.readBack("ben");
  await unsent.flush();
  // Both users share one database here, so a row at this point would be Anna's text written while
  // Ben is signed in.
  expect((await browser.run("SELECT id FROM unsent_entries")).rows).toEqual([]);
  signInAs("anna");
  await unsent.readBack("anna");
  await unsent.flush();
  expect((await browser.run("SELECT id FROM unsent_entries")).rows).toHaveLength(1);
});

// `entriesOf` splits the old text while the page opens, so nothing has to be awaited.
test("takes over what earlier versions kept as one text", ({ browser }) => {
  browser.stored.set("tovane:local:u:anna:drafts", '{"t1":{"text":"old"},"t2":{"text":"older"}}');
  expect(textsOf(browser.openPage())).toEqual({ t1: "old", t2: "older" });
  expect(browser.stored.has("tovane:local:u:anna:drafts")).toBe(false);
});

test("a long text comes back with its user, but not after another window's log-out", async ({
  browser,
}) => {
  const { drafts, signInAs, unsent } = browser.openPage();
  await unsent.readBack("anna");
  // Longer than `longestInStorage` (500,000), so it is held in memory and in the database but
  // never in local storage.
  drafts.put("long", { text: "x".repeat(600_000) });
  await unsent.flush();
  // The round with the log-out has to come second, for its DELETE leaves nothing to read back. On
  // each change of user the store drops the text from memory, as it is already copied.
  for (const isLoggedOut of [false, true]) {
    signInAs("ben");
    if (isLoggedOut) await browser.run("DELETE FROM unsent_entries");
    signInAs("anna");
    await unsent.readBack("anna");
    expect(drafts.get("long")?.text.length).toBe(isLoggedOut ? undefined : 600_000);
  }
});
