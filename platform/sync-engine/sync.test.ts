/*
 * Runs the sync engine in Node against a service that is started anew for each test, with one
 * signed-in user. The tests write SQL into a window's own database, connect it and poll until the
 * service has answered. A second browser, or a new start on the same folder, then shows what has
 * arrived or been kept. Each window that is opened goes into one shared list, and from there it is
 * closed before the service ends.
 */
import { randomUUID } from "node:crypto";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { TestService } from "#platform/service/contract.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { startTestService } from "#platform/service/testing.ts";
import type { SyncDatabase, SyncDatabaseOptions } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import { NodeSqlite } from "./node/node-sqlite.ts";
import { createSyncEngineTwin } from "./node/twin.ts";
import { connectorFor, until } from "./testing.ts";

let service: TestService;
let anna: TestUser;
const open: SyncDatabase[] = [];

beforeEach(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterEach(async () => {
  // Taking the windows out with splice leaves the list empty for the next test. A window that its
  // test has closed already is closed a second time here, so close must bear that.
  await Promise.all(open.splice(0).map((database) => database.close()));
  await service.close();
});

/** Two windows of another browser with each call. */
function openBrowser(
  folder?: string,
  schema: SyncDatabaseOptions["schema"] = SYNC_SCHEMA,
): [SyncDatabase, SyncDatabase] {
  // Both windows come from one twin and so belong together, while two calls without a folder have
  // only the service in common. A later call with the same folder finds the file of the earlier
  // one, which is how tests play a restart.
  const { SyncDatabase } = createSyncEngineTwin({ folder });
  const options = {
    schema,
    database: { dbFilename: "test.db" },
    flags: { enableMultiTabs: false },
  };
  const windows: [SyncDatabase, SyncDatabase] = [
    new SyncDatabase(options),
    new SyncDatabase(options),
  ];
  open.push(...windows);
  return windows;
}

const connect = (database: SyncDatabase) => database.connect(connectorFor(service.url, anna));

const addBookmark = (database: SyncDatabase, title: string) =>
  database.execute(
    `INSERT INTO bookmarks (id, user_id, space_id, kind, title, position, date_added)
     VALUES (?, ?, ?, 'url', ?, 0, 1)`,
    [crypto.randomUUID(), anna.userId, anna.spaceId, title],
  );

/** Without the folders that each user has from the start. */
const titles = async (database: SyncDatabase) => {
  const sql = "SELECT title FROM bookmarks WHERE kind = 'url' ORDER BY title";
  return (await database.getAll(sql)).map(({ title }) => title);
};

/**
 * Looks at both tables, since a change can have left the queue while its row still waits in
 * sync_unconfirmed for the service's word. Only when both are empty is nothing left to wait for.
 */
const isConfirmed = async (database: SyncDatabase) =>
  (await database.getAll("SELECT id FROM upload_queue UNION SELECT id FROM sync_unconfirmed"))
    .length === 0;

test("brings what was written offline to another browser", async () => {
  const [writer] = openBrowser();
  const [reader] = openBrowser();
  await connect(reader);
  await addBookmark(writer, "A");
  await addBookmark(writer, "B");
  await connect(writer);
  await until(async () => (await titles(reader)).length === 2);
  expect(await titles(reader)).toEqual(["A", "B"]);
});

// A single INSERT makes all the rows, so they form one transaction, which the connector uploads in
// one request. json_each turns the one bound text into 10,000 rows, each with its id as its title.
test("ten thousand new rows are confirmed in seconds", async () => {
  const [database] = openBrowser();
  const ids = Array.from({ length: 10_000 }, () => crypto.randomUUID());
  await database.execute(
    `INSERT INTO bookmarks (id, user_id, space_id, kind, title, position, date_added)
     SELECT value, ?, ?, 'url', value, 0, 1 FROM json_each(?)`,
    [anna.userId, anna.spaceId, JSON.stringify(ids)],
  );
  await connect(database);
  const isDone = async () => expect(await isConfirmed(database)).toBe(true);
  // The helper until gives up after 10 seconds, hence vi.waitFor with 40, which stays below the
  // test's own 60. It repeats as long as its callback throws, so the check has to be an expect.
  await vi.waitFor(isDone, { timeout: 40_000, interval: 1 });
  expect(await titles(database)).toHaveLength(ids.length);
}, 60_000);

test("knows after a restart without network that it has synced", async () => {
  const folder = mkdtempSync(join(tmpdir(), "sync-engine-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [before] = openBrowser(folder);
  await connect(before);
  // This is enough for both flags that are checked later: when no automatic stream is missing,
  // none of priority 1 is missing either.
  await until(() => before.currentStatus.hasSynced);
  await before.close();

  const [after] = openBrowser(folder);
  // Without a connect, the status can come only from what the file has kept of the earlier run.
  await after.init();
  expect(after.currentStatus).toMatchObject({
    connected: false,
    hasSynced: true,
    priorityOneSynced: true,
  });
});

test("uploads what a restored copy of the file has written, also one of an earlier version", async () => {
  const folder = mkdtempSync(join(tmpdir(), "sync-engine-"));
  const copy = join(folder, "copy");
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const write = async (from: string, title: string) => {
    const [database, other] = openBrowser(from);
    await addBookmark(database, title);
    await connect(database);
    await until(() => isConfirmed(database));
    // Both windows are closed before the function ends, so that no engine has the file open when
    // it is copied or changed directly.
    await Promise.all([database.close(), other.close()]);
  };
  await write(folder, "A");
  // The copy is taken between A and B and carries the queue's counter along. The next write in
  // either file can therefore get the same queue id, B in the original and C in the copy, and yet
  // the service has to take both.
  cpSync(join(folder, "test.db"), join(copy, "test.db"));
  await write(folder, "B");

  const file = new NodeSqlite(join(copy, "test.db"));
  // This trigger queues only the operation, the table and the id. It leaves out the row's values
  // and notes nothing in sync_transactions or sync_unconfirmed.
  file.exec(`
    DROP TRIGGER sync_bookmarks_on_insert;
    CREATE TRIGGER sync_bookmarks_on_insert AFTER INSERT ON bookmarks BEGIN
      INSERT INTO upload_queue (data) VALUES ('{"op":"PUT","type":"bookmarks","id":"' || NEW.id || '"}');
    END`);
  file.close();
  await write(copy, "C");
  // A new browser has nothing of its own, so its titles prove what the service holds.
  const [reader] = openBrowser();
  await connect(reader);
  await until(() => reader.currentStatus.hasSynced);
  expect(await titles(reader)).toEqual(["A", "B", "C"]);
});

/**
 * Two older schemas are derived from the present one: tables lacks ai_limits altogether, and
 * limitColumns serves for an ai_limits without counter_type.
 */
const { ai_limits: limits, ...tables } = SYNC_SCHEMA;
const { counter_type: _, ...limitColumns } = limits.columns;

test.each<[string, SyncDatabaseOptions["schema"]]>([
  ["a table", tables],
  ["a column", { ...tables, ai_limits: { ...limits, columns: limitColumns } }],
])(
  "an update fills %s that it adds, whenever an older version has had the file",
  async (_, older) => {
    const folder = mkdtempSync(join(tmpdir(), "sync-engine-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const owner = { space_id: anna.spaceId, user_id: anna.userId };
    const run = async (schema: SyncDatabaseOptions["schema"], check: string, value: string) => {
      const [database, other] = openBrowser(folder, schema);
      await connect(database);
      const read = async () => (await database.getAll(check)).map((row) => row.value);
      await vi.waitFor(async () => expect(await read()).toEqual([value]), { timeout: 5_000 });
      await Promise.all([database.close(), other.close()]);
    };
    const ids = { A: randomUUID(), B: randomUUID() };
    // The second round matters most. By then the file has the added table or column, but the older
    // version has run again and saved its own schema. Going by that schema and not by the tables,
    // prepareTables resets the streams' positions, and B arrives as A did.
    for (const value of ["A", "B"] as const) {
      const limit = { ...owner, counter_type: value, threshold: 1 };
      const bookmark = { ...owner, kind: "url", title: value, position: 0, date_added: 1 };
      // The limit changes its id from round to round, while the bookmark keeps one id and only
      // changes its title. In the first round the DELETE names a row that is not there yet.
      await anna.upload([
        { table: "ai_limits", op: "DELETE", id: ids.A },
        { table: "ai_limits", op: "PUT", id: ids[value], data: limit },
        { table: "bookmarks", op: "PUT", id: owner.user_id, data: bookmark },
      ]);
      // The older schema cannot ask for counter_type, so the bookmark's title tells that this
      // round's upload has reached it.
      await run(older, "SELECT title AS value FROM bookmarks WHERE kind = 'url'", value);
      await run(SYNC_SCHEMA, "SELECT counter_type AS value FROM ai_limits", value);
    }
  },
);

test("takes back what the service refuses, and goes on", async () => {
  const [database] = openBrowser();
  await connect(database);
  // Before the first sync the table would have no membership, and the UPDATE would change nothing
  // that could be refused.
  await until(() => database.currentStatus.hasSynced);
  await database.execute("UPDATE user_space_memberships SET role = 'x'");
  await addBookmark(database, "A");
  // The bookmark is queued behind the refused change, so an empty queue shows that the refusal did
  // not block what follows.
  await until(() => isConfirmed(database));
  expect(await database.getAll("SELECT role FROM user_space_memberships")).toEqual([
    { role: "admin" },
  ]);
  expect(await titles(database)).toEqual(["A"]);
});

test("shows a row that the service had already under the service's id", async () => {
  const limit = { space_id: anna.spaceId, counter_type: "tokens", threshold: 1 };
  const known = crypto.randomUUID();
  await anna.upload([{ table: "ai_limits", op: "PUT", id: known, data: limit }]);
  const [database] = openBrowser();
  // Written before connecting, with an id of its own and threshold 2. In the end one row is left,
  // with the service's id and the local threshold.
  await database.execute(
    "INSERT INTO ai_limits (id, space_id, counter_type, threshold) VALUES (?, ?, 'tokens', 2)",
    [crypto.randomUUID(), anna.spaceId],
  );
  await connect(database);
  await until(() => isConfirmed(database));
  expect(await database.getAll("SELECT id, threshold FROM ai_limits")).toEqual([
    { id: known, threshold: 2 },
  ]);
});

test("keeps a sent message that no stream selects yet", async () => {
  const [database] = openBrowser();
  await connect(database);
  // The thread's id is new and nothing here subscribes to a stream for it, so the row has to stay
  // without any stream that holds it.
  await database.execute(
    "INSERT INTO messages (id, user_id, space_id, thread_id, role) VALUES (?, ?, ?, ?, 'user')",
    [crypto.randomUUID(), anna.userId, anna.spaceId, crypto.randomUUID()],
  );
  await until(() => isConfirmed(database));
  expect(await database.getAll("SELECT role FROM messages")).toEqual([{ role: "user" }]);
});

test("windows share one connection, which outlives the one that began it", async () => {
  const [first, second] = openBrowser();
  await connect(first);
  await until(() => first.currentStatus.connected);
  // A window reports the shared connection only after it has called connect itself. It then joins
  // the open one at once, without a phase of connecting.
  expect(second.currentStatus.connected).toBe(false);
  await connect(second);
  expect(second.currentStatus).toMatchObject({ connected: true, connecting: false });

  await first.close();
  await addBookmark(second, "A");
  await until(() => isConfirmed(second));
  await second.disconnect();
  expect(second.currentStatus.connected).toBe(false);
  await addBookmark(second, "B");
  expect(await isConfirmed(second)).toBe(false);
});

test("tells a window what others hold, and drops no subscription that is held", async () => {
  const [first, second] = openBrowser();
  const streamIn = (window: SyncDatabase) => window.syncStream("thread_meta", { thread_id: "t" });
  const statusIn = ({ currentStatus }: SyncDatabase) =>
    currentStatus.syncStreams.find(({ subscription }) => subscription.name === "thread_meta")
      ?.subscription;
  await streamIn(first).subscribe({ ttl: 60, priority: 2 });
  // Does nothing here, because the first window still holds the stream. Its own hold does not
  // count as heldElsewhere, so the two windows see different values.
  await streamIn(second).dropUnlessHeld();
  expect(statusIn(first)).toMatchObject({ heldElsewhere: false, hasExplicitSubscription: true });
  expect(statusIn(second)).toMatchObject({ heldElsewhere: true });

  await first.close();
  // Closing ends the hold but not the subscription, which stays for its ttl of 60 seconds. Only
  // the next dropUnlessHeld, now without any holder, ends it.
  expect(statusIn(second)).toMatchObject({ heldElsewhere: false, hasExplicitSubscription: true });
  await streamIn(second).dropUnlessHeld();
  expect(statusIn(second)).toMatchObject({ hasExplicitSubscription: false });
});

test("clears what the service can send again, and no row there", async () => {
  const [first, second] = openBrowser();
  await connect(first);
  await first.execute("INSERT INTO unsent_entries (id, json) VALUES ('draft', 'typed')");
  const clear = () => first.clearAllBut(["unsent_entries"]);
  await first.disconnect();
  await addBookmark(first, "a");
  // The bookmark exists only here as yet, so clearing is refused and has to leave it in place.
  // After the upload the same call succeeds.
  expect(await clear()).toBe(false);
  await connect(first);
  await until(() => isConfirmed(first));

  const seen: unknown[][] = [];
  const sql = "SELECT title FROM bookmarks WHERE kind = 'url'";
  second.watch(sql, [], { onResult: ({ rows }) => seen.push(rows) });
  await until(() => seen.length === 1);
  expect(await clear()).toBe(true);
  expect(await first.getAll("SELECT id FROM bookmarks")).toEqual([]);
  expect(await first.getAll("SELECT json FROM unsent_entries")).toEqual([{ json: "typed" }]);
  expect(first.currentStatus.hasSynced).toBe(false);

  await connect(first);
  await until(async () => (await titles(first)).length === 1);
  // The other window's watch has reported once only, neither the emptied table nor its refilling.
  // That the bookmark came back also shows that clearing was not uploaded as a deletion.
  expect(seen).toEqual([[{ title: "a" }]]);
});
