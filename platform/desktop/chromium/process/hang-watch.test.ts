/*
 * Runs HangWatch on fake timers against a made-up page and compares the calls that the page gets,
 * in their order. The cases differ only in when the page begins to ask the user something and in
 * how its clock runs.
 */
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PageQuestion } from "../../contract.ts";
import { HangWatch } from "./hang-watch.ts";

interface Case {
  /** After so many steps. */
  asksFrom?: number;
  clock?: (page: unknown, waitedMs: number) => number;
}

const takes = (count: number) => Array<string>(count).fill("take");

test.each<[string, Case, string[]]>([
  [
    "tells of a page that hangs, and when it goes on",
    {},
    [...takes(9), "unresponsive", "return", "responsive"],
  ],
  ["takes no page for one that hangs while it asks the user", { asksFrom: 0 }, []],
  ["gives the keys back to one that asks in the end", { asksFrom: 2 }, [...takes(2), "return"]],
  [
    "takes no page for one that hangs while it waits for a processor",
    { clock: (_, waitedMs) => waitedMs / 5 },
    [...takes(9), "return"],
  ],
])("%s", async (_, { asksFrom = Number.POSITIVE_INFINITY, clock }, told) => {
  vi.useFakeTimers({ toFake: ["setInterval", "setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  let answer = () => {};
  const send = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        // Each request puts its own resolver here, so answer() settles only the latest one.
        answer = resolve;
      }),
  );
  const steps: string[] = [];
  const page = {
    target: { session: Promise.resolve({ send: send as never }) },
    reports: { heardAt: Number.NEGATIVE_INFINITY },
    takeKeysWhileHanging: () => void steps.push("take"),
    returnWaitingKeys: async () => void steps.push("return"),
    fire: (event: string) => void steps.push(event),
    question: async () => (steps.length < asksFrom ? null : ({ type: "alert" } as PageQuestion)),
  };
  new HangWatch(() => page, 2_000, clock).start();
  await vi.advanceTimersByTimeAsync(3_000);
  answer();
  // The first request goes out at 2 s and is answered at 3 s. The second goes out at 4 s and may
  // take until 6 s, so at 5 s nothing has happened yet.
  await vi.advanceTimersByTimeAsync(2_000);
  expect(steps).toEqual([]);
  // This leads to 14 s. The keys are taken at 6 s and then each second, nine times in all, and at
  // the ninth the page has hung for the 10 s that "unresponsive" needs.
  await vi.advanceTimersByTimeAsync(9_000);
  answer();
  await setImmediate();
  expect(steps).toEqual(told);
});
