import { performance } from "node:perf_hooks";
import { setTimeout as wait } from "node:timers/promises";
import { Refusal } from "./refusal.ts";

/** How long others get, seen from how long a piece has taken: a moment, or more when somebody has used that. */
const shortRest = 0.3;
const longRest = 3;
const busyShare = 0.1;

/** For work of many seconds, which would keep everybody waiting: it is done in pieces of some milliseconds. */
export class Turns {
  isClosed = false;

  close(): void {
    this.isClosed = true;
  }

  /** Does a piece of the work, and then lets others do theirs. */
  async take<Result>(work: () => Result): Promise<Result> {
    if (this.isClosed) throw new Refusal(503, "The service ends.");
    const start = performance.now();
    const result = work();
    const took = performance.now() - start;
    const before = performance.eventLoopUtilization();
    await wait(took * shortRest);
    const { utilization } = performance.eventLoopUtilization(before);
    if (utilization > busyShare) await wait(took * longRest);
    return result;
  }
}
