/*
 * Checks the two halves of the debug store: a bounded timeline of transitions, and breakpoints
 * that hold an async caller until something releases it. The fake clock starts at 1000, which
 * gives exact times to compare.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DebugStore } from "./debug-store.ts";

beforeEach(() => void vi.useFakeTimers({ now: 1000 }));
afterEach(() => void vi.useRealTimers());

test("keeps the last 200 transitions and counts their time from the first", () => {
  const debug = new DebugStore();
  // One more than is kept, so t0 drops out. The time of t1 is still 10 ms, counted from the
  // dropped first one.
  for (let index = 0; index < 201; index++) {
    debug.recordTransition(`t${index}`, { index });
    vi.advanceTimersByTime(10);
  }
  const timeline = debug.getTimeline();
  expect(timeline).toHaveLength(200);
  expect(timeline[0]).toMatchObject({ name: "t1", relativeMs: 10, state: { index: 1 } });
});

test("holds a caller at an enabled breakpoint until it is resumed", async () => {
  const debug = new DebugStore();
  // Not enabled yet, so it passes at once and leaves nothing to resume.
  await debug.breakpoint("connect");
  expect(debug.resume()).toBe(false);

  const hits: string[] = [];
  debug.onBreakpointHit((name) => hits.push(name));
  debug.enableBreakpoint("connect");
  const passed = vi.fn();
  const held = debug.breakpoint("connect").then(passed);
  // Gives pending callbacks a turn; without it, a caller that was not held would go unnoticed
  // below.
  await Promise.resolve();
  expect(hits).toEqual(["connect"]);
  expect(passed).not.toHaveBeenCalled();
  expect(debug.getPendingBreakpoint()).toEqual({ name: "connect", hitAt: 1000 });

  expect(debug.resume()).toBe(true);
  await held;
});

test.each([
  ["a second hit", (debug: DebugStore) => void debug.breakpoint("b")],
  ["clearing", (debug: DebugStore) => debug.clearBreakpoints()],
  ["closing", (debug: DebugStore) => debug.close()],
])("lets no caller wait for ever: %s releases it", async (_, release) => {
  const debug = new DebugStore();
  // Both are enabled, since "b" must really be hit to release "a".
  debug.enableBreakpoints(["a", "b"]);
  const held = debug.breakpoint("a");
  release(debug);
  // A caller that stayed held would keep this waiting until the test times out.
  await held;
});
