import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PageQuestion } from "../contract.ts";
import { HangWatch } from "./hang-watch.ts";

test.each([
  [
    "tells of a page that hangs, and when it goes on",
    null,
    [...Array(9).fill("take"), "unresponsive", "return", "responsive"],
  ],
  ["takes no page for one that hangs while it asks the user", { type: "alert" }, []],
])("%s", async (_, question, told) => {
  vi.useFakeTimers({ toFake: ["setInterval", "setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  let answer = () => {};
  const send = vi.fn(
    () =>
      new Promise<void>((resolve) => {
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
    question: async () => question as PageQuestion | null,
  };
  new HangWatch(() => page).start();
  await vi.advanceTimersByTimeAsync(3_000);
  answer();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(steps).toEqual([]);
  await vi.advanceTimersByTimeAsync(9_000);
  answer();
  await setImmediate();
  expect(steps).toEqual(told);
});
