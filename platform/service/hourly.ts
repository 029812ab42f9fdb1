import type { TimerClock } from "./contract.ts";

const firstLookMs = 60_000;
const lookEveryMs = 3_600_000;

/** All that anybody asks of the service waits for a removal. */
const pauseMs = 100;

/**
 * Has what is over removed soon after the start, and then each hour. A removal that answers true has more to remove, and
 * goes on after a pause. Ends when the returned function is called.
 */
export function hourly(clock: TimerClock, removals: readonly (() => unknown)[]): () => void {
  const look = (due = removals) => {
    const unfinished = due.filter((remove) => {
      try {
        return remove() === true;
      } catch (error) {
        console.error("What is over could not be removed:", error);
        return false;
      }
    });
    cancel =
      unfinished.length > 0
        ? clock.after(pauseMs, () => look(unfinished))
        : clock.after(lookEveryMs, look);
  };
  let cancel = clock.after(firstLookMs, look);
  return () => cancel();
}
