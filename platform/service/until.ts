import { type EventEmitter, once } from "node:events";
import type { TimerClock } from "./contract.ts";

/** Looks after each such event whether something is so by now, and gives up when the time is over. */
export async function until(
  isSo: () => boolean,
  events: EventEmitter,
  event: string,
  clock: TimerClock,
  timeoutMs: number,
): Promise<void> {
  const patience = new AbortController();
  const { signal } = patience;
  const cancel = clock.after(timeoutMs, () => patience.abort());
  while (!signal.aborted && !isSo()) await once(events, event, { signal }).catch(() => {});
  cancel();
}
