import type { TimerClock } from "./contract.ts";

const firstLookMs = 60_000;
const lookEveryMs = 3_600_000;

/** Has what is over removed soon after the start, and then each hour. Ends when the returned function is called. */
export function hourly(
  clock: TimerClock,
  removals: readonly (() => void | Promise<void>)[],
): () => void {
  let hasEnded = false;
  const attempt = async (remove: () => void | Promise<void>) => {
    try {
      await remove();
    } catch (error) {
      // The database may be closed by then.
      if (!hasEnded) console.error("What is over could not be removed:", error);
    }
  };
  const look = () => {
    cancel = clock.after(lookEveryMs, look);
    for (const remove of removals) void attempt(remove);
  };
  let cancel = clock.after(firstLookMs, look);
  return () => {
    hasEnded = true;
    cancel();
  };
}
