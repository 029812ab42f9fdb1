/*
 * Checks the sync store through its public calls against a fake database that records
 * subscriptions instead of making them. A test builds a runtime with `syncedRuntime`, starts
 * watches, settles first syncs or delivers rows by hand, and then reads the recorded holds and
 * drops. A hold is written as stream, parameter values, TTL and priority, so one string comparison
 * covers what was subscribed and how urgently. Subscribing is recorded at once but unsubscribing
 * only after promises settle, which is why shrinking lists are awaited with `vi.waitFor`. Tests
 * with a fake clock must install it before they build the runtime, because `init` starts the
 * store's intervals.
 */
import { observable, runInAction } from "mobx";
import { afterEach, describe, expect, onTestFinished, test, vi } from "vitest";
import type { SyncIntent } from "../../../sync/definitions.ts";
import type { StreamParams } from "../../../sync/engine.ts";
import { testRuntime } from "../../testing.ts";
import type { StreamSubscriptionStat } from "../db/db-client.ts";
import type { OnRows } from "../db/query.ts";
import { BucketPaginator } from "./bucket-paginator.ts";
import type { SyncWatchOptions } from "./sync-watch-options.ts";

// Several tests wait in real time, for instance for the half second of rest before a priority
// changes, so a fake clock must not outlast its test.
afterEach(() => vi.useRealTimers());

/** A database whose streams sync when the test says. */
function syncedRuntime(windowId = "") {
  const held: string[] = [];
  const dropped: string[] = [];
  // One entry for each call of `waitForFirstSync`, in call order; a test settles them itself to
  // play the service.
  const firstSyncs: { resolve: () => void; reject: (error: Error) => void }[] = [];
  let deliver: OnRows = () => {};
  const syncStatus = observable({ connected: false, transportUp: true });
  const db = {
    localStorageBytes: vi.fn(async () => 0),
    streamSubscriptionStats: vi.fn((): StreamSubscriptionStat[] => []),
    watchQuery: vi.fn((_build: unknown, onRows: OnRows) => {
      deliver = onRows;
      return () => {};
    }),
    syncStream: vi.fn((name: string, params: StreamParams) => {
      // The values are joined in insertion order, and empty parameters leave a trailing blank, as
      // in "bookmarks ".
      const stream = `${name} ${Object.values(params)}`;
      // Both ways of dropping write to the same list, so tests see that a stream was dropped but
      // not by which call.
      const drop = async () => void dropped.push(stream);
      return {
        // An async function runs synchronously up to its first await, so the hold is listed before
        // `watch` returns.
        async subscribe({ ttl, priority }: { ttl: number; priority: number }) {
          const hold = `${stream} ${ttl} ${priority}`;
          held.push(hold);
          return {
            waitForFirstSync: () =>
              new Promise<void>((resolve, reject) => firstSyncs.push({ resolve, reject })),
            unsubscribe: () => void held.splice(held.indexOf(hold), 1),
          };
        },
        unsubscribeAll: drop,
        dropUnlessHeld: drop,
      };
    }),
  };
  // With the default empty window id the store gets `noOwnershipChannel`, so runtimes of other
  // tests cannot hear each other.
  const runtime = Object.assign(testRuntime({ db, syncStatus }), { windowId });
  runtime.sync.init();
  onTestFinished(() => runtime.sync.close());
  // Looks up `deliver` at each call, since `watchQuery` replaces it after this object has been
  // handed out.
  const deliverRows: OnRows = (rows) => deliver(rows);
  return { held, dropped, firstSyncs, runtime, db, syncStatus, deliver: deliverRows };
}

const space = () => ({ type: "space" as const, id: "s" });

const thread = (id: string, intent: SyncIntent = "foreground"): SyncWatchOptions => ({
  scope: space,
  intent,
  params: () => ({ thread_id: id }),
});

// Foreground is never more urgent than 2, one below the core tier, and background comes at least
// one step later: threadMeta gets 2 and 3. A TTL of 1e6 is cut to 604800. A null scope, or a
// definition in auto mode, yields no entry, hence no hold and the remote state "none".
test.each<[string, SyncWatchOptions, string[]]>([
  ["threadMeta", thread("1"), ["thread_meta 1 14400 2"]],
  ["threadMeta", thread("1", "background"), ["thread_meta 1 14400 3"]],
  ["threadDetail", thread("1"), ["thread_detail 1 3600 3"]],
  ["threadDetail", { ...thread("1"), ttl: 1e6 }, ["thread_detail 1 604800 3"]],
  ["threadMeta", { ...thread("1"), scope: () => null }, []],
  ["driveIndex", { scope: space }, []],
])("a watch of %s with %j subscribes %j", (id, options, expected) => {
  const { held, runtime } = syncedRuntime();
  const { remote } = runtime.sync.watch(id, options);
  expect(held).toEqual(expected);
  expect(remote).toBe(expected.length > 0 ? "pending" : "none");
});

test("a hundred views share one subscription, which ends with the last of them", async () => {
  const { held, runtime, db } = syncedRuntime();
  const watches = Array.from({ length: 100 }, (_, index) =>
    runtime.sync.watch("threadDetail", {
      ...thread("t"),
      // Alternates the order of the parameters; the cache key sorts their names, so both spellings
      // must meet in one entry.
      params: () =>
        index % 2 ? { root_page: 0, thread_id: "t" } : { thread_id: "t", root_page: 0 },
    }),
  );
  const last = watches.pop();
  // Each of the 99 is disposed twice. A second dispose must not count as another release, or the
  // last view would lose its subscription.
  for (const watch of [...watches, ...watches]) watch.dispose();
  expect(runtime.sync.snapshotCacheEntries()).toMatchObject([
    { key: 'space:s/threadDetail/{"root_page":0,"thread_id":"t"}', refCount: 1, active: true },
  ]);
  last?.dispose();
  await vi.waitFor(() => expect(held).toEqual([]));
  // All holders want the same priority, so none of the later watches causes a new subscription.
  expect(db.syncStream).toHaveBeenCalledOnce();
});

test("subscribes as urgently as the most urgent holder asks, and anew with each connection", async () => {
  const { held, firstSyncs, runtime, syncStatus } = syncedRuntime();
  const holds = (expected: string[]) => vi.waitFor(() => expect(held).toEqual(expected));
  const background = runtime.sync.watch("threadDetail", thread("t", "background"));
  const foreground = runtime.sync.watch("threadDetail", { ...thread("t"), ttl: 5 });
  // The newcomer's TTL applies because its arrival changes the wanted priority from 4 to 3.
  await holds(["thread_detail t 5 3"]);
  runInAction(() => Object.assign(syncStatus, { connected: true }));
  // Resubscribing passes no TTL, so the definition's 3600 replaces the 5 that the foreground watch
  // had asked for.
  await holds(["thread_detail t 3600 3"]);
  foreground.dispose();
  await holds(["thread_detail t 3600 4"]);

  // A subscription that was replaced may fail; the newest one decides.
  for (const { reject } of firstSyncs.splice(0)) reject(new Error("The subscription has ended"));
  // The list was emptied just above, so the single entry awaited here is a new request.
  await vi.waitFor(() => expect(firstSyncs).toHaveLength(1));
  firstSyncs[0]?.resolve();
  await background.waitForFirstSync();
  expect(background.remote).toBe("ready");

  // What is here waits for the reader to rest.
  const shown = runtime.sync.watch("threadDetail", thread("t"));
  expect(held).toEqual(["thread_detail t 3600 4"]);
  // The change comes after 500 ms of rest, within the one second that `vi.waitFor` allows by
  // default.
  await holds(["thread_detail t 3600 3"]);
  // Also once its priority has changed, and nobody asks the engine again whether it is here.
  shown.dispose();
  const next = runtime.sync.watch("threadDetail", thread("t", "background"));
  await next.waitForFirstSync();
  // The priority is still 3 although only a background holder is left, because the new rest period
  // has just begun.
  expect([held, next.remote]).toEqual([["thread_detail t 3600 3"], "ready"]);
  expect(firstSyncs).toHaveLength(1);
});

test.each([
  ["threadMeta", {}, 'On-demand sync definition "threadMeta" requires'],
  ["driveIndex", { intent: "foreground" as const }, "Sync intent is only valid for on-demand"],
  ["threadMeta", { ...thread("1"), ttl: 0 }, "requires a finite positive explicit TTL"],
  ["nothing", {}, 'Unknown sync definition "nothing"'],
])("refuses to watch %s with %j", (id, options, message) => {
  const { runtime, db } = syncedRuntime();
  expect(() => runtime.sync.watch(id, { ...options, local: () => ["SELECT", []] })).toThrow(
    message,
  );
  // The refusal must come before anything is started: no local query runs, and no entry stays
  // behind without a holder.
  expect(db.watchQuery).not.toHaveBeenCalled();
  expect(runtime.sync.snapshotCacheEntries()).toEqual([]);
});

test("tells whether rows are here and whether more will come", async () => {
  const { held, firstSyncs, runtime, deliver } = syncedRuntime();
  const watch = runtime.sync.watch("threadMeta", {
    scope: space,
    intent: "foreground",
    local: () => ["SELECT", []],
  });
  expect(watch).toMatchObject({ local: "pending", remote: "pending" });
  deliver([]);
  await vi.waitFor(() => expect(firstSyncs).toHaveLength(1));
  firstSyncs[0]?.reject(new Error("no such stream"));
  // Resolves although the first sync was rejected; the failure shows only in `remote` and
  // `showRemoteError`.
  await watch.waitForFirstSync();
  expect(watch).toMatchObject({ local: "empty", remote: "error", showRemoteError: true });
  deliver([{ id: "1" }]);
  // Rows on the device outweigh the failed sync, so the error is no longer to be shown.
  expect(watch).toMatchObject({ local: "available", showRemoteError: false });
  watch.dispose();
  await vi.waitFor(() => expect(held).toEqual([]));
});

test("holds the pages in view, the protected ones first", async () => {
  const { held, firstSyncs, runtime } = syncedRuntime();
  const intent = observable.box<SyncIntent>("foreground");
  const pages = new BucketPaginator({
    runtime,
    definitionId: "browserHistoryUrlsByMonth",
    paramsFor: (key) => ({ month_bucket: key }),
    scope: space,
    intent: () => intent.get(),
    protectWhile: (key) => key === "c",
  });
  const months = () => held.map((hold) => hold.split(" ")[1]);
  // Only two of the three may be held: "c" goes first as protected, "a" takes the remaining place,
  // and "b" has no status at all.
  pages.setActive(["a", "b", "c"], 2);
  await vi.waitFor(() => expect(months()).toEqual(["c", "a"]));
  expect([pages.statusFor("a"), pages.statusFor("b")]).toEqual(["pending", null]);

  await vi.waitFor(() => expect(firstSyncs).toHaveLength(2));
  // Index 1 belongs to "a", since "c" was subscribed first.
  firstSyncs[1]?.resolve();
  await vi.waitFor(() => expect(pages.statusFor("a")).toBe("ready"));
  void pages.retry("a");
  expect(pages.statusFor("a")).toBe("pending");

  runInAction(() => intent.set("background"));
  // The last character of a hold is its priority, as long as that has a single digit.
  await vi.waitFor(() => expect(held.map((hold) => hold.at(-1))).toEqual(["3", "3"]));
  pages.dispose();
  await vi.waitFor(() => expect(held).toEqual([]));
});

describe("the budget", () => {
  /** Holds some entries, and leaves others cold that were last used in the order of their numbers. */
  function fill(heldCount: number, coldCount: number) {
    vi.useFakeTimers();
    const { runtime, db } = syncedRuntime();
    const { sync } = runtime;
    // The held entries are created first, so in the map's insertion order the cold ones follow
    // them; the assertions slice at that point.
    for (let n = 0; n < heldCount; n++) sync.watch("threadMeta", thread(`held ${n}`));
    const cold = Array.from({ length: coldCount }, (_, n) =>
      sync.watch("threadMeta", thread(`${-n}`)),
    );
    // Released in reverse, one millisecond apart: the highest n becomes the least recently used,
    // and "0" the last to go.
    for (const watch of cold.reverse()) {
      vi.advanceTimersByTime(1);
      watch.dispose();
    }
    return { sync, db };
  }

  // 70 + 10 entries exceed 75 by five, so five go. With 80 held, both cold ones go and the held
  // ones stay, even above the limit. At 513 MiB one pass evicts at most eight, 20 - 8 = 12. A
  // failed measurement counts as zero bytes and evicts nothing.
  test.each([
    { held: 70, cold: 10, mebibytes: 512, left: 5 },
    { held: 80, cold: 2, mebibytes: 0, left: 0 },
    { held: 1, cold: 20, mebibytes: 513, left: 12 },
    { held: 1, cold: 20, mebibytes: Number.NaN, left: 20 },
  ])(
    "of $cold cold entries beside $held held ones leaves $left at $mebibytes MiB",
    async (given) => {
      const { sync, db } = fill(given.held, given.cold);
      db.localStorageBytes.mockImplementation(async () => {
        if (Number.isNaN(given.mebibytes)) throw new Error("Could not measure");
        return given.mebibytes * 2 ** 20;
      });
      // The first pass comes a moment too early for all of them.
      await vi.advanceTimersByTimeAsync(60_000);
      // Even the entry released first is only 59,999 ms cold at that pass, one short of the grace
      // period.
      expect(sync.snapshotCacheEntries()).toHaveLength(given.held + given.cold);
      await vi.advanceTimersByTimeAsync(60_000);
      const entries = sync.snapshotCacheEntries();
      expect(entries).toHaveLength(given.held + given.left);
      expect(entries.slice(given.held).map(({ params }) => params.thread_id)).toEqual(
        Array.from({ length: given.left }, (_, n) => `${-n}`),
      );
    },
  );
});

describe("subscriptions that the file has kept", () => {
  // By default an explicit subscription just outside the core tier. Without an id the parameters
  // are null, which never counts as an orphan, so such a row can only go for being stale.
  const stat = (name: string, id?: string, more?: Partial<StreamSubscriptionStat>) => ({
    name,
    params: id ? { thread_id: id } : null,
    active: true,
    hasExplicitSubscription: true,
    hasSynced: true,
    heldElsewhere: false,
    downloadedOperations: 0,
    totalOperations: 0,
    priority: 2,
    ...more,
  });

  test("go when they are stale or nobody's", async () => {
    vi.useFakeTimers();
    const { runtime, db, dropped } = syncedRuntime();
    runtime.sync.watch("threadMeta", thread("held"));
    runtime.sync.watch("threadMeta", thread("cold")).dispose();
    db.streamSubscriptionStats.mockReturnValue([
      stat("thread_meta", "held"),
      stat("thread_meta", "cold"),
      stat("thread_meta", "in another tab", { heldElsewhere: true }),
      stat("drive_index", undefined, { hasExplicitSubscription: false }),
      stat("thread_meta", "orphan"),
      stat("thread_meta", "core", { priority: 1, heldElsewhere: true }),
      stat("bookmarks"),
      stat("removed"),
    ]);
    await vi.advanceTimersByTimeAsync(15_000);
    // The cold entry stays because its key is still in the cache. "core" goes although another tab
    // holds it, since staleness is checked before ownership.
    expect(dropped).toEqual(["thread_meta orphan", "thread_meta core", "bookmarks ", "removed "]);
  });

  test("stay for five minutes after another window has last named them", async () => {
    // Only the date is faked, so channel messages still arrive in real time. It must happen before
    // the runtimes are built, because the channel picks up `Date.now` when it is created.
    vi.useFakeTimers({ toFake: ["Date"] });
    const { runtime, db, dropped } = syncedRuntime("first");
    const other = syncedRuntime("second").runtime;
    db.streamSubscriptionStats.mockReturnValue([stat("thread_meta", "t")]);
    const isDropped = async () => {
      await runtime.sync.reconcilePersistedSubscriptions();
      // Empties the list with each question, so drops made before the other window's message
      // arrived do not count later.
      return dropped.splice(0).length > 0;
    };
    other.sync.watch("threadMeta", thread("t")).dispose();
    await other.sync.reconcilePersistedSubscriptions();
    // Asks repeatedly, as the message reaches the first window asynchronously.
    await vi.waitFor(async () => expect(await isDropped()).toBe(false));
    vi.setSystemTime(Date.now() + 290_000);
    expect(await isDropped()).toBe(false);
    // 290 s and 11 s make 301 s, just past the limit of 20 × 15 s = 300 s.
    vi.setSystemTime(Date.now() + 11_000);
    expect(await isDropped()).toBe(true);
  });
});
