/*
 * Checks how a watch turns into stream subscriptions and back, on a fake database that lists each
 * open subscription as one string in `held`. The test itself plays the service: `deliver` hands
 * rows to the local query, and the callbacks in `firstSyncs` settle a first sync. Checks that
 * depend on a settled promise wait with `vi.waitFor`.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { SyncIntent } from "../../sync/definitions.ts";
import type { OnRows } from "../db/query.ts";
import { testRuntime } from "../testing.ts";
import { BucketPaginator } from "./bucket-paginator.ts";

/** A database whose streams sync when the test says. */
function syncedRuntime() {
  const held: string[] = [];
  const firstSyncs: { resolve: () => void; reject: (error: Error) => void }[] = [];
  let deliver: OnRows = () => {};
  const runtime = testRuntime({
    db: {
      syncStatus: { connected: true, connecting: false, hasSynced: true, uploading: false },
      watchQuery: (_build, onRows) => {
        deliver = onRows;
        return () => {};
      },
      syncStream: (name, params) => ({
        async subscribe({ ttl, priority }) {
          // Name, parameter values, TTL and priority, as in `thread_meta 1 14400 2`. The page test
          // takes this text apart by position, so the order of the parts matters.
          const hold = `${name} ${Object.values(params)} ${ttl} ${priority}`;
          held.push(hold);
          return {
            waitForFirstSync: () =>
              new Promise<void>((resolve, reject) => firstSyncs.push({ resolve, reject })),
            unsubscribe: () => void held.splice(held.indexOf(hold), 1),
          };
        },
        async unsubscribeAll() {},
      }),
    },
  });
  // `watchQuery` sets `deliver` only later, so the wrapper looks it up at each call; passing the
  // variable itself would hand out the empty function.
  return { held, firstSyncs, runtime, deliver: (rows: Parameters<OnRows>[0]) => deliver(rows) };
}

const space = () => ({ type: "space" as const, id: "s" });

test("ranks a subscription by its streams and how soon it is needed", async () => {
  const { held, runtime } = syncedRuntime();
  const cases: [string, SyncIntent, string][] = [
    ["threadMeta", "foreground", "thread_meta 1 14400 2"],
    ["threadMeta", "background", "thread_meta 1 14400 3"],
    ["threadDetail", "foreground", "thread_detail 1 3600 3"],
    ["threadDetail", "background", "thread_detail 1 3600 4"],
  ];
  for (const [id, intent] of cases) {
    runtime.sync.watch(id, { scope: space, intent, params: () => ({ thread_id: "1" }) });
  }
  // Needs no wait: an async `subscribe` runs at once up to its first `await`, so `held` fills in
  // the order of the calls.
  expect(held).toEqual(cases.map(([, , hold]) => hold));
});

test.each([
  ["threadMeta", {}, 'On-demand sync definition "threadMeta" requires'],
  ["driveIndex", { intent: "foreground" as const }, "Sync intent is only valid for on-demand"],
  ["nothing", {}, 'Unknown sync definition "nothing"'],
])("refuses to watch %s with %j", (id, options, message) => {
  expect(() => syncedRuntime().runtime.sync.watch(id, options)).toThrow(message);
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
  // The watch asks for the first sync only after its subscriptions have resolved, so until then
  // there is nothing to reject.
  await vi.waitFor(() => expect(firstSyncs).toHaveLength(1));
  firstSyncs[0]?.reject(new Error("no such stream"));
  // Resolves despite the rejection. The failure shows in `remote`, as `error` because the fake
  // reports a connection.
  await watch.waitForFirstSync();
  expect(watch).toMatchObject({ local: "empty", remote: "error", showRemoteError: true });
  // `remote` stays `error`, but one local row is enough to hide it.
  deliver([{ id: "1" }]);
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
  pages.setActive(["a", "b", "c"], 2);
  // Two places for three keys: the protected `c` comes first, `a` takes the other, and `b` has no
  // subscription, hence its status null.
  await vi.waitFor(() => expect(months()).toEqual(["c", "a"]));
  expect([pages.statusFor("a"), pages.statusFor("b")]).toEqual(["pending", null]);

  await vi.waitFor(() => expect(firstSyncs).toHaveLength(2));
  // `c` subscribed first, so index 1 belongs to `a`.
  firstSyncs[1]?.resolve();
  await vi.waitFor(() => expect(pages.statusFor("a")).toBe("ready"));
  void pages.retry("a");
  expect(pages.statusFor("a")).toBe("pending");

  runInAction(() => intent.set("background"));
  // The last character is the priority. Exactly two entries means that the foreground holds were
  // released as well.
  await vi.waitFor(() => expect(held.map((hold) => hold.at(-1))).toEqual(["3", "3"]));
  pages.dispose();
  await vi.waitFor(() => expect(held).toEqual([]));
});
