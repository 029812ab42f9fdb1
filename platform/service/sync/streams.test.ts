/*
 * Tests `SyncStreams` against a database in memory, mostly through the bucket of one stream for
 * one identity. Rows are written through `SyncedRows`, the bucket is evaluated in a transaction,
 * and its entries show what it has found. The tests differ in what comes in between: a rollback, a
 * restart, a changed clock or a changed query.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { StreamQuery } from "#shared/sync/definitions/stream.ts";
import { syncStreams } from "#shared/sync/streams.ts";
import { Database } from "../database.ts";
import { Callers } from "./callers.ts";
import { type Bucket, SyncStreams } from "./streams.ts";
import { SyncedRows } from "./synced-rows.ts";

let database: Database;
let rows: SyncedRows;
let streams: SyncStreams;
const clock = { now: () => 0 };

beforeEach(() => {
  database = new Database(":memory:");
  restart();
});
afterEach(() => {
  vi.restoreAllMocks();
  database.close();
});

/**
 * Only the database outlives this, so a bucket opened before must be opened again to be loaded
 * from its stored row.
 */
function restart() {
  rows = new SyncedRows(database);
  streams = new SyncStreams(database, rows, new Callers(database, rows), clock);
}

function openSettings(): Bucket {
  return streams.open("anna", "user_settings", {}) as Bucket;
}

function evaluate(bucket: Bucket) {
  // A generator does nothing until it is drained; `Array.from` runs all its steps within the one
  // transaction.
  database.transaction(() => Array.from(streams.evaluate(bucket)));
}

function idsIn(bucket: Bucket): string[] {
  const entries = streams.entriesAfter(bucket, 0, 0, 10);
  return entries.filter(({ isSelected }) => isSelected).map(({ id }) => id);
}

/**
 * Throws only once the work is complete, so that the rollback has everything to take back.
 */
function failAfter(work: () => void) {
  const failing = () => {
    work();
    throw new Error("disk full");
  };
  expect(() => database.transaction(failing)).toThrow("disk full");
}

test("finds again what it had found in a transaction that failed", () => {
  const settings = openSettings();
  rows.write("settings", "s", { user_id: "anna" });
  failAfter(() => evaluate(settings));
  expect(idsIn(settings)).toEqual([]);
  evaluate(settings);
  expect(idsIn(settings)).toEqual(["s"]);
});

test("looks at nothing anew after a transaction that failed elsewhere", () => {
  const settings = openSettings();
  rows.write("settings", "s", { user_id: "anna" });
  // This goes past `rows`. A bucket that was evaluated anew would find the row gone and lose "s".
  evaluate(settings);
  // What has not changed since is not even looked for.
  database.run("DELETE FROM settings");
  failAfter(() => rows.write("agents", "a", {}));
  evaluate(settings);
  expect(idsIn(settings)).toEqual(["s"]);
});

test("misses no change after a transaction that failed and a restart", () => {
  failAfter(() => {
    for (const id of ["a", "b"]) rows.write("settings", id, { user_id: "anna" });
  });
  // Were the versions of the two failed writes stored as `evaluatedTo`, "c" could get a version no
  // higher after the restart and be skipped.
  evaluate(openSettings());
  restart();
  rows.write("settings", "c", { user_id: "anna" });
  const settings = openSettings();
  evaluate(settings);
  expect(idsIn(settings)).toEqual(["c"]);
});

test("tells of what was deleted since a start with a clock that was ahead", () => {
  rows.write("settings", "s", { user_id: "anna" });
  evaluate(openSettings());
  const now = vi.spyOn(clock, "now").mockReturnValue(1_000);
  restart();
  // At 1,000 ms numbers start from 1,000,000, so this is 1,000,001. With the clock back at 0 the
  // next start still begins above it, at 1,000,002, and the deletion gets 1,000,003.
  const { lastNumber: seen } = openSettings();
  now.mockRestore();
  restart();
  restart();
  rows.write("settings", "s", null);
  const settings = openSettings();
  evaluate(settings);
  expect(streams.entriesAfter(settings, seen, seen, 10)).toMatchObject([{ isSelected: false }]);
});

test("removes what nobody has followed for 30 days, and begins anew for who comes back", () => {
  const now = vi.spyOn(clock, "now");
  const lookAfter = (days: number) => {
    now.mockReturnValue(days * 86_400_000);
    while (streams.removeUnused());
  };
  rows.write("settings", "s", { user_id: "anna" });
  // Moves the clock off 0 first, since a `used_at` of 0 marks a bucket as being removed.
  lookAfter(1);
  const settings = openSettings();
  evaluate(settings);
  // The evaluation counts as use and is stamped with day 32 before the limit, day 2, is applied.
  // By day 63 the limit is day 33, and the bucket goes.
  lookAfter(32);
  expect(openSettings()).toBe(settings);
  lookAfter(63);
  expect(database.all("SELECT * FROM buckets JOIN bucket_rows")).toEqual([]);
  const fresh = openSettings();
  evaluate(fresh);
  expect(idsIn(fresh)).toEqual(["s"]);
});

test("selects anew when the SQL of a stream is another one after a restart", () => {
  const { queries } = syncStreams.find(({ name }) => name === "user_settings") ?? {};
  const [query] = queries as [StreamQuery];
  const { sql } = query;
  rows.write("settings", "s", { user_id: "ben" });
  evaluate(openSettings());
  query.sql = sql.replace("auth.user_id()", "'ben'");
  restart();
  // The constructor has already read the changed SQL, so the shared query can be put back at once
  // for the other tests.
  query.sql = sql;
  const settings = openSettings();
  evaluate(settings);
  expect(idsIn(settings)).toEqual(["s"]);
});
