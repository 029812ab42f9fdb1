/*
 * Drives the synced client through a fake engine, from opening and switching identity to live
 * queries and a connection that hangs. `signedIn` builds a runtime whose loader hands out
 * `FakeEngine`, and the client creates the instances itself. The tests therefore reach them
 * through the static list `opened`, and put rows under a file name and an SQL text in `tables`.
 * Rows then travel from the fake through the client to the `rows` mock.
 */
import { observable, runInAction } from "mobx";
import { afterEach, expect, test, vi } from "vitest";
import type {
  QueryResult,
  SqlRow,
  SyncDatabase,
  SyncDatabaseOptions,
  WatchHandler,
} from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";
import type { Query } from "./query.ts";

afterEach(() => vi.useRealTimers());

const status = {
  connected: false,
  connecting: false,
  hasSynced: false,
  priorityOneSynced: false,
  dataFlowStatus: { uploading: false, downloading: false, downloadError: null },
  syncStreams: [],
};

/** Answers each query with the rows that the test has put under its SQL. */
class FakeEngine {
  /**
   * Static, because the client calls the constructor. `signedIn` empties this list, but not
   * `tables`, so a test that depends on rows sets them itself.
   */
  static opened: FakeEngine[] = [];
  static tables: Record<string, Record<string, SqlRow[]>> = {};
  readonly reads: string[] = [];
  readonly handlers = new Map<string, WatchHandler>();
  readonly filename: string;
  currentStatus = status;
  init = async () => {};
  connect = vi.fn(async () => {});
  disconnect = vi.fn(async () => {});
  close = vi.fn(async () => {});

  constructor({ database }: SyncDatabaseOptions) {
    this.filename = database.dbFilename;
    FakeEngine.opened.push(this);
  }

  async getAll(sql: string) {
    // Logged in the order of the calls, which is how a test sees the order in which queries start.
    this.reads.push(sql);
    return FakeEngine.tables[this.filename]?.[sql] ?? [];
  }

  watch(sql: string, _params: unknown, handler: WatchHandler) {
    this.handlers.set(sql, handler);
  }

  deliver(sql: string, rows: SqlRow[]) {
    // Does nothing for an SQL text that nobody watches.
    this.handlers.get(sql)?.onResult({ rows } as QueryResult);
  }

  registerListener() {
    return () => {};
  }
}

function signedIn(userId = "u1") {
  FakeEngine.opened = [];
  // Handed back to the test, which changes `userId` in place to play a switch of identity.
  const session = { activeSession: { type: "user" as const, userId, email: "" } };
  const loadSyncEngine = async () => ({
    SyncDatabase: FakeEngine as unknown as new () => SyncDatabase,
    async deleteDatabase() {},
  });
  const { db, debug } = testRuntime({ session }, { loadSyncEngine });
  const watch = (sql: string, priority?: number) => {
    const rows = vi.fn();
    // `apply` runs the delivery at once, so `rows` is called without a further wait.
    const stop = db.watchRows(sql, [], rows, (deliver) => deliver(), { priority });
    return { rows, stop };
  };
  return { db, debug, session, watch };
}

// Nothing is open while these four are added, so they wait. "late" has no priority and gets 100,
// behind both with 1; those two keep the order in which they were added, and the stopped one is
// never read.
test("starts the queries that have waited in the order of their priority", async () => {
  const { db, watch } = signedIn();
  watch("late");
  watch("first", 1);
  watch("second", 1);
  watch("gone", 1).stop();
  await db.openLocal();
  expect(FakeEngine.opened[0]?.reads).toEqual(["first", "second", "late"]);
});

test("delivers rows when they differ, and no blink of none after the first read", async () => {
  const { db, watch } = signedIn();
  FakeEngine.tables = { "tovane-local-user-u1.db": { q: [{ id: 1 }] } };
  const { rows } = watch("q");
  await db.openLocal();
  const engine = FakeEngine.opened[0] as FakeEngine;
  await vi.waitFor(() => expect(engine.handlers.size).toBe(1));
  // Three deliveries follow the first read, but only the last reaches `rows`: the empty one is
  // held back, and the next equals what was already delivered. With the first read that makes two
  // calls.
  engine.deliver("q", []);
  await Promise.resolve();
  engine.deliver("q", [{ id: 1 }]);
  engine.deliver("q", [{ id: 1 }, { id: 2 }]);
  expect(rows.mock.calls).toEqual([[[{ id: 1 }]], [[{ id: 1 }, { id: 2 }]]]);
});

test("loses no call that is made while the database opens", async () => {
  const { db } = signedIn();
  FakeEngine.tables = { "tovane-local-user-u1.db": { q: [{ id: 1 }] } };
  // Not awaited, so `getAll` is called while there is no engine yet and has to wait for the
  // opening.
  void db.openLocal();
  expect(await db.getAll("q")).toEqual([{ id: 1 }]);
});

test("moves live queries to the file of the next identity", async () => {
  const { db, session, watch } = signedIn();
  FakeEngine.tables = {};
  const { rows } = watch("q");
  await db.openLocal();
  // The next `openLocal` finds another key than the one it opened with, closes the first engine
  // and opens a second.
  session.activeSession.userId = "u2";
  await db.openLocal();
  const [first, second] = FakeEngine.opened;
  expect(first?.close).toHaveBeenCalled();
  expect(second?.filename).toBe("tovane-local-user-u2.db");
  await vi.waitFor(() => expect(rows).toHaveBeenCalledTimes(2));
});

test("follows the query that is built, and has no rows without one", async () => {
  const { db } = signedIn();
  await db.openLocal();
  // A query whose SQL is null answers with no rows at once, without a read and without counting as
  // a restart.
  const query = observable.box<Query>([null, []]);
  const rows = vi.fn();
  const onRestart = vi.fn();
  const stop = db.watchQuery(
    () => query.get(),
    rows,
    (deliver) => deliver(),
    { onRestart },
  );
  expect(rows).toHaveBeenCalledWith([]);
  expect(onRestart).not.toHaveBeenCalled();
  runInAction(() => query.set(["q", []]));
  // A new array with the same content. It must neither restart the query nor read again, hence one
  // restart and one read below.
  runInAction(() => query.set(["q", []]));
  expect(onRestart).toHaveBeenCalledOnce();
  expect(FakeEngine.opened[0]?.reads).toEqual(["q"]);
  stop();
});

test("does not keep the caller waiting for a service that never answers", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValueOnce();
  const { db, debug } = signedIn();
  await db.openLocal();
  const engine = FakeEngine.opened[0] as FakeEngine;
  // Only the first attempt hangs; the second falls back to the mock's own answer and succeeds.
  engine.connect.mockReturnValueOnce(new Promise(() => {}));
  const connected = db.connect();
  // Exactly the client's time limit for a connection. `connect` then resolves although the first
  // attempt never ends.
  await vi.advanceTimersByTimeAsync(30_000);
  await connected;
  expect(engine.connect).toHaveBeenCalledTimes(2);
  // Lets the second attempt, which `connect` does not wait for, record its success.
  await vi.advanceTimersByTimeAsync(0);
  expect(debug.getTimeline().at(-1)).toMatchObject({
    name: "sync-connected",
    state: { viaRetry: true },
  });
});
