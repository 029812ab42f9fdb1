import { setImmediate } from "node:timers/promises";

const turnMs = 8;

/** For long work that never waits by itself. What it answers is awaited between two steps, and lets others have their turn. */
export function takeTurns(): () => Promise<void> {
  let since = performance.now();
  return async () => {
    if (performance.now() - since < turnMs) return;
    await setImmediate();
    since = performance.now();
  };
}
