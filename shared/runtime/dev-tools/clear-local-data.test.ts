// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlRow } from "../../sync/engine.ts";
import { memoryStorage, testRuntime } from "../testing.ts";
import { clearLocalData } from "./clear-local-data.ts";

// Fake time lets the eleven seconds below pass at once.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const change: SqlRow = { name: "bookmarks", id: "b", thread_id: null };

// The queue holds the successive answers to reads of waiting changes, and cleared those of the
// attempts to clear. The outcome is "cleared" or the message of the error.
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
    // With false and then true, the first attempt is turned down and the second succeeds; once the
    // list is used up, the answer is true.
    const clearAllBut = vi.fn(async () => cleared.shift() ?? true);
    const runtime = testRuntime(
      {
        api: { rpc: { get: async () => new Response("{}", { status }) } } as never,
        db: {
          clearAllBut,
          // The last answer stays: one change followed by an empty list means uploaded, a lone
          // change means stuck.
          getAll: async () => (queue.length > 1 ? queue.shift() : queue[0]) ?? [],
        },
      },
      { baseStorage: memoryStorage() },
    );
    // The rejection is handled before time moves on, so it can't surface as an unhandled one.
    const clearing = clearLocalData(runtime).then(
      () => "cleared",
      ({ message }) => message,
    );
    await vi.advanceTimersByTimeAsync(11_000);
    expect(await clearing).toBe(outcome);
    if (outcome !== "cleared") expect(clearAllBut).not.toHaveBeenCalled();
  },
);
