import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PageQuestion } from "../contract.ts";
import { HangWatch } from "./hang-watch.ts";

test.each([
  ["tells of a page that hangs, and when it goes on", null, ["unresponsive", "responsive"]],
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
  const fire = vi.fn();
  const page = {
    target: { session: Promise.resolve({ send: send as never }) },
    reports: { heardAt: Number.NEGATIVE_INFINITY },
    fire,
    question: async () => question as PageQuestion | null,
  };
  new HangWatch(() => page).start();
  await vi.advanceTimersByTimeAsync(6_000);
  answer();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(fire).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(10_000);
  answer();
  await setImmediate();
  expect(fire.mock.calls.flat()).toEqual(told);
});
