/*
 * Checks the engine on local databases without a service: what the upload queue records, how
 * transactions end, when live queries are read again, and what a crash, a closing window or a
 * clearing leaves behind. Windows made by one twin with the same options share a file, so one can
 * see or block what another does. Live results arrive later than the write that causes them, which
 * is why tests settle before they look at what `follow` has collected.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { SqlRow, SqlValue, SyncDatabase } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import { createSyncEngineTwin } from "./node/twin.ts";
import { settle } from "./testing.ts";

const folder = mkdtempSync(join(tmpdir(), "sync-engine-"));
afterAll(() => rmSync(folder, { recursive: true }));

const id = "11111111-1111-4111-8111-111111111111";
/**
 * A call without a name makes up a new one, so tests do not see each other's rows. Windows that
 * are to share a file must get the result of one call.
 */
const options = (dbFilename = `${crypto.randomUUID()}.db`) => ({
  schema: SYNC_SCHEMA,
  database: { dbFilename },
  flags: { enableMultiTabs: false },
});

/** Two windows on one file in memory. */
function openTwo() {
  const { SyncDatabase } = createSyncEngineTwin();
  const shared = options();
  return [new SyncDatabase(shared), new SyncDatabase(shared)] as const;
}

/** Collects what a live query gives. */
function follow(database: SyncDatabase, sql: string, params: SqlValue[] = [], known?: SqlRow[]) {
  // One entry for each result, so the length tells how often the query has answered. With `known`
  // the first answer is left out unless something has changed since those rows were read.
  const results: SqlRow[][] = [];
  const stop = new AbortController();
  const onResult = ({ rows }: { rows: SqlRow[] }) => results.push(rows);
  database.watch(sql, params, { onResult }, { signal: stop.signal, known });
  return { results, stop: () => stop.abort() };
}

const queued = async (database: SyncDatabase) =>
  (await database.getAll("SELECT data FROM upload_queue ORDER BY id")).map(({ data }) => {
    const { op, type, data: values, previous } = JSON.parse(data as string);
    // `previous` is added only where the entry has one. A deletion carries no values, so its third
    // part is undefined.
    return [op, type, values, ...(previous ? [previous] : [])];
  });

describe("queues", () => {
  let database: SyncDatabase;
  beforeAll(async () => {
    [database] = openTwo();
    await database.init();
  });

  // Each case has a name, a statement and the entries that it must add. In the second, position is
  // set to the 1 that it already has and is left out, while url goes from 'u' to NULL and is sent
  // as null. In the third, the second row meets the id of the first and becomes an update that
  // also tells the old path.
  test.each<[string, string, unknown[]]>([
    [
      "an insert with the columns that have a value",
      `INSERT INTO segments (id, "order", content) VALUES ('new', 0.0, 'say "hi"\n')`,
      [["PUT", "segments", { order: 0, content: 'say "hi"\n' }]],
    ],
    [
      "an update with the changed columns",
      "UPDATE bookmarks SET title = 'b', url = NULL, position = 1",
      [["PATCH", "bookmarks", { title: "b", url: null }]],
    ],
    [
      "what a tracked column held before an update",
      `INSERT INTO drive_items (id, path) VALUES ('i', 'a'), ('i', 'b')
       ON CONFLICT DO UPDATE SET path = excluded.path`,
      [
        ["PUT", "drive_items", { path: "a" }],
        ["PATCH", "drive_items", { path: "b" }, { path: "a" }],
      ],
    ],
    ["no update that changes nothing", "UPDATE bookmarks SET title = 'a'", []],
    ["a deletion", "DELETE FROM bookmarks", [["DELETE", "bookmarks", undefined]]],
    [
      "a replacement as a new row, so that nothing of the old one stays",
      `REPLACE INTO bookmarks (id, title) VALUES ('${id}', 'c')`,
      [
        ["DELETE", "bookmarks", undefined],
        ["PUT", "bookmarks", { title: "c" }],
      ],
    ],
    [
      "an upsert as the update that it becomes",
      `INSERT INTO bookmarks (id) VALUES ('${id}') ON CONFLICT DO UPDATE SET title = 'd'`,
      [["PATCH", "bookmarks", { title: "d" }]],
    ],
    ["no row that stays on this device", "INSERT INTO git_cache (id) VALUES ('x')", []],
  ])("%s", async (_, sql, expected) => {
    // Puts the one bookmark back to title 'a', url 'u' and position 1, whatever the case before
    // has done. This fills the queue too, so `before` is read afterwards and the comparison begins
    // behind it.
    await database.execute(
      `REPLACE INTO bookmarks (id, title, url, position) VALUES ('${id}', 'a', 'u', 1)`,
    );
    const before = await queued(database);
    await database.execute(sql);
    expect((await queued(database)).slice(before.length)).toEqual(expected);
  });
});

test("hands out the queue by transactions, with numbers that are never used again", async () => {
  const { SyncDatabase } = createSyncEngineTwin({ folder });
  const file = options();
  let database = new SyncDatabase(file);
  await database.writeTransaction(async (transaction) => {
    await transaction.execute("INSERT INTO bookmarks (id) VALUES ('a'), ('b')");
    await transaction.execute("DELETE FROM bookmarks WHERE id = 'a'");
  });
  await database.execute("INSERT INTO bookmarks (id) VALUES ('c')");

  const { idempotencyKey } = (await database.getNextCrudTransaction()) ?? {};
  await database.close();
  database = new SyncDatabase(file);
  // Reopening must give the same key, so that an upload sent again can be recognised as the same
  // one.
  const first = await database.getNextCrudTransaction();
  expect(first?.idempotencyKey).toBe(idempotencyKey);
  expect(first?.crud.map(({ clientId, op, id }) => [clientId, op, id])).toEqual([
    [1, "PUT", "a"],
    [2, "PUT", "b"],
    [3, "DELETE", "a"],
  ]);
  await first?.complete();
  // Completing twice must not remove the next transaction: entry 4 still has to be there.
  await first?.complete();
  const second = await database.getNextCrudTransaction();
  expect(second?.crud).toMatchObject([{ clientId: 4, id: "c" }]);
  expect(second?.idempotencyKey).not.toBe(first?.idempotencyKey);
  await second?.complete();
  expect(await database.getNextCrudTransaction()).toBeNull();

  await database.close();
  database = new SyncDatabase(file);
  // The queue is empty by now, where a plain SQLite row id would begin at 1 again; the number has
  // to go on with 5.
  await database.execute("INSERT INTO bookmarks (id) VALUES ('d')");
  expect((await database.getNextCrudTransaction())?.crud).toMatchObject([{ clientId: 5 }]);
  await database.close();
});

test("rejects with SQLite's text, and a failed transaction leaves nothing behind", async () => {
  const [database] = openTwo();
  await expect(database.execute("SELECT missing")).rejects.toThrow("no such column: missing");
  await expect(
    database.writeTransaction(async (transaction) => {
      await transaction.execute("INSERT INTO bookmarks (id) VALUES ('a')");
      // The transaction can read its own row, so the empty table at the end comes from the
      // rollback and not from an insert that never happened.
      expect(await transaction.getAll("SELECT id FROM bookmarks")).toEqual([{ id: "a" }]);
      throw new Error("changed my mind");
    }),
  ).rejects.toThrow("changed my mind");
  await expect(database.execute("BEGIN")).rejects.toThrow("Transactions");
  expect(await database.getAll("SELECT id FROM bookmarks")).toEqual([]);
  expect(await queued(database)).toEqual([]);
});

test("a statement that changes no row writes nothing to the file", async () => {
  const [database] = openTwo();
  await database.execute("INSERT INTO bookmarks (id) VALUES ('a')");
  // total_changes() counts the rows changed since the connection was opened, so bookkeeping for
  // the queue would show here as well as a deletion.
  const writes = () => database.getAll("SELECT total_changes() AS count");
  const before = await writes();
  await database.execute("DELETE FROM bookmarks WHERE id = 'b'");
  expect(await writes()).toEqual(before);
  await database.execute("DELETE FROM bookmarks WHERE id = 'a'");
  expect(await writes()).not.toEqual(before);
});

test("a window that closes within a transaction rolls it back and lets the others go on", async () => {
  const [first, second] = openTwo();
  // Goes on once the insert is done. The inner promise never settles, so the transaction stays
  // open.
  await new Promise<void>((started) => {
    first.writeTransaction(async (transaction) => {
      await transaction.execute("INSERT INTO bookmarks (id) VALUES ('a')");
      started();
      await new Promise(() => {});
    });
  });

  // Not awaited yet: the read waits in line while the transaction is held, and closing the first
  // window lets it run. It counts 0 because the insert was rolled back.
  const count = second.getAll("SELECT count(*) AS count FROM bookmarks");
  await first.close();
  expect(await count).toEqual([{ count: 0 }]);
  await expect(first.execute("SELECT 1")).rejects.toThrow("already been closed");
});

test("a live query is read again once for each transaction that changes one of its tables", async () => {
  const [first, second] = openTwo();
  const titles = follow(second, "SELECT title FROM bookmarks WHERE position > ?", [0]);
  const apps = follow(second, "SELECT id FROM apps");
  await settle();
  await first.writeTransaction(async (transaction) => {
    for (const title of ["a", "b"]) {
      await transaction.execute("INSERT INTO bookmarks (id, title, position) VALUES (?, ?, 1)", [
        title,
        title,
      ]);
    }
  });
  await settle();
  await first.execute("UPDATE bookmarks SET title = 'c' WHERE id = 'none'");
  await settle();
  // Two inserts in one transaction give one further result, and the update that matched no row
  // gives none.
  expect(titles.results).toEqual([[], [{ title: "a" }, { title: "b" }]]);
  expect(apps.results).toEqual([[]]);

  titles.stop();
  await first.execute("DELETE FROM bookmarks");
  await settle();
  expect(titles.results).toHaveLength(2);
});

test("a live query that begins with known rows hears only of what came after them", async () => {
  const [first, second] = openTwo();
  const sql = "SELECT title FROM bookmarks";
  const known = await first.getAll(sql);
  const early = follow(first, sql, [], known);
  await settle();
  expect(early.results).toEqual([]);
  await second.execute("INSERT INTO bookmarks (id, title) VALUES ('a', 'a')");
  // Begins with rows from before the insert, so its first read finds a newer change to the table
  // and must deliver, although nothing changes after this line.
  const late = follow(first, sql, [], known);
  await settle();
  expect([early.results, late.results]).toEqual([[[{ title: "a" }]], [[{ title: "a" }]]]);
});

test("live queries follow stores' own tables, through triggers and full-text search too", async () => {
  const [database] = openTwo();
  // The table does not exist yet, so the first read fails. Creating it changes sqlite_schema, upon
  // which LiveQueries tries queries without a list of tables again.
  const early = follow(database, "SELECT title FROM found WHERE found MATCH 'running'");
  await settle();
  await database.execute(
    "CREATE VIRTUAL TABLE found USING fts5 (title, tokenize = 'porter unicode61')",
  );
  await database.execute(`CREATE TRIGGER find AFTER INSERT ON bookmarks BEGIN
    INSERT INTO found VALUES (NEW.title); END`);
  // The statement names only bookmarks; the trigger changes the watched table. The porter
  // tokenizer reduces 'Runs' and 'running' to the same stem, so the row matches.
  await database.execute("INSERT INTO bookmarks (id, title) VALUES ('a', 'Runs')");
  await settle();
  expect(early.results.at(-1)).toEqual([{ title: "Runs" }]);

  await database.execute("DELETE FROM found");
  await settle();
  expect(early.results.at(-1)).toEqual([]);
});

test("a live query can be read as a sequence", async () => {
  const [database] = openTwo();
  const counts: unknown[] = [];
  for await (const { rows } of database.watch("SELECT count(*) AS count FROM bookmarks")) {
    counts.push(rows[0]?.count);
    // Leaves before a third insert. The two rounds before add one row each, which gives 0, 1 and
    // 2.
    if (counts.length === 3) break;
    await database.execute("INSERT INTO bookmarks (id) VALUES (?)", [crypto.randomUUID()]);
  }
  expect(counts).toEqual([0, 1, 2]);
});

test("after a crash the next core answers what was under way, and does nothing twice", async () => {
  const twin = createSyncEngineTwin({ folder });
  const file = options();
  const database = new twin.SyncDatabase(file);
  const count = follow(database, "SELECT count(*) AS count FROM bookmarks");
  await database.execute("INSERT INTO bookmarks (id) VALUES ('answered')");

  // The core has done these when it crashes, but no answer has reached the window.
  const insert = database.execute("INSERT INTO bookmarks (id) VALUES ('a'), ('b')");
  twin.crash(file.database.dbFilename);
  expect(await insert).toMatchObject({ rowsAffected: 2 });

  // The open transaction dies with the core, so 'c' is gone, and the next statement has to fail
  // instead of writing 'd' on its own.
  const broken = database.writeTransaction(async (transaction) => {
    await transaction.execute("INSERT INTO bookmarks (id) VALUES ('c')");
    twin.crash(file.database.dbFilename);
    await transaction.execute("INSERT INTO bookmarks (id) VALUES ('d')");
  });
  await expect(broken).rejects.toThrow("rolled back");

  // An upload is asked for as soon as a transaction is committed, before the window hears of it.
  await (await database.getNextCrudTransaction())?.complete();
  // Two transactions wait here, 'answered' and then 'a' with 'b'. Both are taken out so that the
  // upload below concerns 'e' alone.
  await (await database.getNextCrudTransaction())?.complete();
  let crashes = 0;
  await database.connect({
    fetchCredentials: () => Promise.reject(new Error("offline")),
    async uploadData() {
      if (crashes++ === 0) twin.crash(file.database.dbFilename);
    },
  });
  await database.writeTransaction((transaction) =>
    transaction.execute("INSERT INTO bookmarks (id) VALUES ('e')"),
  );
  // Makes sure that the crash took place, as the count below could be right without it.
  expect(crashes).toBeGreaterThan(0);
  await settle();
  // 'answered', 'a', 'b' and 'e' make 4; 'c' and 'd' belong to the transaction that was rolled
  // back.
  expect(count.results.at(-1)).toEqual([{ count: 4 }]);
  await database.close();
});

test("clearing takes the file from all windows", async () => {
  const { SyncDatabase, deleteDatabase } = createSyncEngineTwin({ folder });
  const file = options();
  const [first, second] = [new SyncDatabase(file), new SyncDatabase(file)];
  await first.execute("INSERT INTO bookmarks (id) VALUES ('a')");
  await second.execute("SELECT 1");
  await expect(deleteDatabase(file.database.dbFilename)).rejects.toThrow("open");

  // Clearing through one window closes the other as well, and a new window on the same name begins
  // with an empty database.
  await first.disconnectAndClear();
  await expect(second.execute("SELECT 1")).rejects.toThrow("already been closed");
  const fresh = new SyncDatabase(file);
  expect(await fresh.getAll("SELECT id FROM bookmarks")).toEqual([]);
  await fresh.close();
  await deleteDatabase(file.database.dbFilename);
});
