import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { SyncWatchOptions } from "../../../ground/sync/sync-watch-options.ts";
import { testRuntime } from "../../../testing.ts";
import { FileUrlCache } from "./file-url-cache.ts";
import { PinnedPlaces } from "./pinned-places.ts";
import { threadDateBucket } from "./thread-families.ts";

const agentRows: SqlRow[] = [
  { id: "zoe", name: "Zoe", deleted_at: 1 },
  { id: "ada", name: "Ada" },
  { id: "max", name: "Max" },
  { id: "assistant", name: "Tovane", kind: "space_assistant" },
];

/** The list of an open space, before its query has answered. */
function startList() {
  const space = observable({ currentSpaceId: "home" });
  const warm = new Set<SyncWatchOptions>();
  const runtime = testRuntime({
    space,
    session: { user: { id: "anna", email: "" }, canAccessApp: true },
    db: { watchQuery: () => () => {} },
    sync: {
      watch: (_id, options) =>
        warm.add(options) && ({ dispose: () => warm.delete(options) } as never),
    },
  });
  const { list } = runtime.thread;
  runInAction(() => (runtime.agents.rows = agentRows));
  list.init();
  onTestFinished(() => list.close());
  return { runtime, list, space, warmPages: () => [...warm].map(({ params }) => params?.()) };
}

const row = (id: string, agent_id: string, last_message_at: number, more: SqlRow = {}): SqlRow => ({
  id,
  title: id,
  agent_id,
  last_message_at,
  is_main: Number(id === agent_id),
  ...more,
});

test("groups threads by agent, and orders the flat list by pins and age", () => {
  const { runtime, list } = startList();
  expect(list.view).toBe("loading");
  list.syncRows([
    row("zoe", "zoe", 5),
    row("ada", "ada", 2),
    row("old", "ada", 3, { status: "awaiting_action" }),
    row("new", "ada", 9),
    row("without a main thread", "max", 10),
    row("assistant", "assistant", 1),
  ]);
  expect(list.families).toMatchObject([
    { agentTitle: "Tovane", children: [], isAnyStreaming: false },
    { children: [{ id: "new" }, { id: "old" }], isAnyStreaming: true, familyLastMessageAt: 9 },
    { agentTitle: "Zoe" },
  ]);
  for (const id of ["old", "ada"]) runtime.thread.pinThread(id, id);
  expect(list.flatChats.map(({ node }) => node.id)).toEqual([
    "assistant",
    "ada",
    "old",
    "new",
    "zoe",
  ]);
});

test("keeps 25 newest pages warm, the assistant's first, and none of a space that was left", () => {
  const { list, space, warmPages } = startList();
  list.syncRows([
    ...Array.from({ length: 30 }, (_, age) =>
      row(`t${age}`, "ada", 99 - age, { newest_turn_order: 10 }),
    ),
    row("assistant", "assistant", 1, { newest_turn_order: 11 }),
    row("empty", "assistant", 2),
  ]);
  expect(warmPages()).toHaveLength(25);
  expect(warmPages().slice(0, 2)).toEqual([
    { thread_id: "assistant", root_page: 1 },
    { thread_id: "t0", root_page: 0 },
  ]);
  runInAction(() => (space.currentSpaceId = "work"));
  expect([warmPages(), list.threads, list.view]).toEqual([[], [], "loading"]);
});

test("has the service go on listing what is pinned, and moves it on once it is not", async () => {
  const update = vi.fn(async () => ({}) as never);
  const runtime = testRuntime({ db: { update } });
  const places = new PinnedPlaces(runtime);
  places.init();
  onTestFinished(() => places.close());
  const { thread } = runtime;
  const deliver = (sidebar_slot: number) =>
    thread.list.syncRows([row("ada", "ada", 1), row("old", "ada", 2, { sidebar_slot })]);
  deliver(5);
  for (const id of ["ada", "old", "not on this device"]) thread.pinThread(id, id);
  expect(update.mock.calls).toEqual([["threads", { sidebar_slot: 0 }, "id = ?", ["old"]]]);
  deliver(0);
  thread.togglePinThread("old", "old");
  expect(update.mock.lastCall).toEqual(["threads", { sidebar_slot: 1 }, "id = ?", ["old"]]);
  expect(update).toHaveBeenCalledTimes(2);
});

test("suggests by where the query stands in the title, then by age", () => {
  const { list } = startList();
  const titles = ["Airplane", "my-plan", "Old plan", " Plans", "Other"];
  list.syncRows([
    ...titles.map((title, age) => row(title, "ada", 9 - age)),
    row("Plan of a child", "ada", 99, { root_thread_id: "ada" }),
  ]);
  expect(list.suggest(" PLAN").map(({ title }) => title)).toEqual([
    "Plans",
    "my-plan",
    "Old plan",
    "Airplane",
  ]);
  expect(list.suggest(" ")).toEqual([]);
});

test.each([
  ["assistant", "assistant", "Pin, New conversation, Edit agent"],
  ["ada", "ada", "Pin, New conversation, Edit agent, -, Delete"],
  ["other", "ada", "Pin, Open in work area, -, Archive, Copy name, Rename, Delete"],
])("the menu of the thread %s", (id, agentId, expected) => {
  const { runtime, list } = startList();
  list.syncRows([row(id, agentId, 1)]);
  const entries = list.threads.flatMap((item) => runtime.thread.contextMenuItems(item));
  expect(entries.map((entry) => (entry.type === "item" ? entry.label : "-")).join(", ")).toBe(
    expected,
  );
});

test.each([
  ["03-31T00:00", "today"],
  ["03-30T23:59", "yesterday"],
  ["03-24T00:00", "previous-7-days"],
  ["03-23T23:59", "previous-30-days"],
  ["02-28T23:59", "older"],
])("just after midnight of March 31, %s belongs to %s", (time, bucket) => {
  expect(threadDateBucket(Date.parse(`2025-${time}`), Date.parse("2025-03-31T00:01"))).toBe(bucket);
});

test("fetches a file's address once, again twice at most, and drops an answer that is too late", async () => {
  const fetchUrl = vi.fn(async (_space: string, path: string) =>
    path === "gone" ? null : `blob:${path}`,
  );
  const urls = new FileUrlCache(fetchUrl);
  const answers = () => new Promise(setImmediate);
  urls.ensureUrls("home", ["a", "a", "gone"]);
  await answers();
  expect([urls.get("a"), urls.hasError("gone")]).toEqual(["blob:a", true]);
  for (const _ of [1, 2, 3]) urls.retry("home", "gone");
  expect(fetchUrl).toHaveBeenCalledTimes(4);

  urls.ensureUrls("home", ["late"]);
  urls.invalidate();
  await answers();
  expect([urls.get("late"), urls.isLoading("late")]).toEqual([undefined, false]);
});
