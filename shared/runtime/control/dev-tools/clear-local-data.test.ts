// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlRow } from "../../../sync/engine.ts";
import { tellOfUnstoredWork } from "../../ground/page/unstored-work.ts";
import { memoryStorage, testRuntime } from "../../testing.ts";
import { clearLocalData } from "./clear-local-data.ts";

// The page's lock manager is replaced by a small one that lists a lock as held for as long as its
// callback runs. Timers are fake, so the polling and its time limit pass without real waiting.
beforeEach(() => {
  vi.useFakeTimers();
  const held = new Set<{ name: string }>();
  const request = async (name: string, _: unknown, whileHeld: () => Promise<void>) => {
    const lock = { name };
    held.add(lock);
    // The lock leaves the set only after the callback's promise has settled; a query before that
    // still finds it.
    await whileHeld();
    held.delete(lock);
  };
  const locks = { request, query: async () => ({ held: [...held] }) };
  vi.stubGlobal("navigator", { locks });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const change: SqlRow = { name: "bookmarks", id: "b", thread_id: null };

// A queue holds the answers of successive reads, and "cleared" those of successive attempts to
// clear. What a case leaves out means nothing waiting, a first attempt that succeeds and a service
// that answers 200.
test.each<[string, { queue?: SqlRow[][]; cleared?: boolean[]; status?: number; outcome: string }]>([
  ["once all is uploaded", { queue: [[change], []], outcome: "cleared" }],
  [
    "once what was written meanwhile is uploaded too",
    { cleared: [false, true], outcome: "cleared" },
  ],
  [
    "not while a change can't leave",
    { queue: [[change]], outcome: "1 change is not uploaded yet" },
  ],
  [
    "not while the service can't send it again",
    { status: 503, outcome: "The service does not answer" },
  ],
])(
  "clears the local data %s",
  async (_, { queue = [[]], cleared = [true], status = 200, outcome }) => {
    // A first false stands for something written meanwhile, and makes the loop count and try
    // again.
    const clearAllBut = vi.fn(async () => cleared.shift() ?? true);
    const runtime = testRuntime(
      {
        api: { rpc: { get: async () => new Response("{}", { status }) } } as never,
        db: {
          clearAllBut,
          // Each read takes the next answer and the last one repeats. [[change], []] is thus
          // uploaded after one read, while [[change]] never empties.
          getAll: async () => (queue.length > 1 ? queue.shift() : queue[0]) ?? [],
        },
      },
      { baseStorage: memoryStorage() },
    );
    // The rejection is handled at once, before time moves on, so it can't surface as an unhandled
    // one. Both outcomes become a text to compare.
    const clearing = clearLocalData(runtime).then(
      () => "cleared",
      ({ message }) => message,
    );
    // Longer than the ten seconds after which clearing gives up, so the failing cases have ended
    // by now.
    await vi.advanceTimersByTimeAsync(11_000);
    expect(await clearing).toBe(outcome);
    // A failure must come before anything is deleted.
    if (outcome !== "cleared") expect(clearAllBut).not.toHaveBeenCalled();
  },
);

test("keeps the local data while another window would lose something", async () => {
  const clearAllBut = vi.fn(async () => true);
  const runtime = testRuntime(
    {
      api: { rpc: { get: async () => new Response("{}") } } as never,
      db: { clearAllBut, getAll: async () => [] },
    },
    { baseStorage: memoryStorage() },
  );
  const isEditing = observable.box(true);
  // The unsaved edit is told of for as long as the box is true, which keeps the count of waiting
  // work above zero.
  const stopTelling = tellOfUnstoredWork(runtime, () => isEditing.get());
  const clearing = clearLocalData(runtime);
  await vi.advanceTimersByTimeAsync(1000);
  // A second covers several polls, so clearing had its chances and held back.
  expect(clearAllBut).not.toHaveBeenCalled();
  runInAction(() => isEditing.set(false));
  // The next poll finds nothing left and goes on to clear, well within the time limit.
  await vi.advanceTimersByTimeAsync(1000);
  await clearing;
  expect(clearAllBut).toHaveBeenCalledOnce();
  stopTelling();
});
