import { AsyncResource } from "node:async_hooks";
import type { ServiceClock, TestClock } from "./contract.ts";

function after(ms: number, callback: () => void): () => void {
  const timer = setTimeout(callback, ms);
  return () => clearTimeout(timer);
}

export const systemClock: ServiceClock = { now: Date.now, after, pause: after };

/** How the timers of a test's clock come due: by themselves as well, or only by `advance`. */
export type TestTimers = "real" | "manual";

export function createTestClock(kind: TestTimers): TestClock {
  const timers = new Set<{ dueAt: number; fire(): void }>();
  const earliest = (end: number) =>
    [...timers].filter(({ dueAt }) => dueAt <= end).sort((a, b) => a.dueAt - b.dueAt)[0];

  const clock: TestClock = {
    time: Date.UTC(2026, 0, 1),
    now: () => clock.time,
    after(ms, callback) {
      const cancel = () => {
        timers.delete(timer);
        cancelReal?.();
      };
      // As with the timers of the system, whoever was being served still is.
      const fire = AsyncResource.bind(() => {
        cancel();
        callback();
      });
      const timer = { dueAt: clock.time + ms, fire };
      const cancelReal = kind === "real" ? systemClock.after(ms, fire) : null;
      timers.add(timer);
      return cancel;
    },
    // Nobody follows it.
    pause: (ms, callback) => clock.after(kind === "real" ? ms / 10 : ms, callback),
    advance(ms) {
      const end = clock.time + ms;
      for (let timer = earliest(end); timer; timer = earliest(end)) {
        clock.time = Math.max(clock.time, timer.dueAt);
        timer.fire();
      }
      clock.time = end;
    },
    sleep(ms) {
      clock.time += ms;
      for (const timer of timers) timer.dueAt += ms;
    },
  };
  return clock;
}
