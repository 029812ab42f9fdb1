import type { Disposer } from "../stores/disposers.ts";

/** A page that waits for its database is idle too, and has more urgent things to do. */
const startMs = 1000;
/** A page that is never idle needs this as much. */
const latestMs = 2000;

/** Runs what can wait once the start is over, unless the returned function is called before. */
export function whenIdle(run: () => void): Disposer {
  const timer = setTimeout(() => {
    if ("requestIdleCallback" in globalThis) requestIdleCallback(run, { timeout: latestMs });
    else run();
  }, startMs);
  return () => clearTimeout(timer);
}
