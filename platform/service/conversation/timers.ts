import type { ServiceClock } from "../contract.ts";

/** The clock of all that goes on without a request. Its timers end with the service, and never end it. */
export class Timers implements ServiceClock {
  private readonly pending = new Set<() => void>();
  private isClosed = false;

  constructor(private readonly clock: ServiceClock) {}

  now(): number {
    return this.clock.now();
  }

  after(ms: number, callback: () => void): () => void {
    return this.keep((fire) => this.clock.after(ms, fire), callback);
  }

  pause(ms: number, callback: () => void): () => void {
    return this.keep((fire) => this.clock.pause(ms, fire), callback);
  }

  /** Calls back at once, for what has waited for something else than time. */
  resume(callback: () => void): void {
    if (this.isClosed) return;
    try {
      callback();
    } catch (error) {
      this.report(error);
    }
  }

  report(error: unknown): void {
    console.error(`${new Date(this.now()).toISOString()} A turn failed:`, error);
  }

  close(): void {
    this.isClosed = true;
    for (const cancel of this.pending) cancel();
  }

  private keep(begin: (fire: () => void) => () => void, callback: () => void): () => void {
    if (this.isClosed) return () => {};
    const cancel = () => {
      this.pending.delete(cancel);
      cancelTimer();
    };
    const cancelTimer = begin(() => {
      this.pending.delete(cancel);
      this.resume(callback);
    });
    this.pending.add(cancel);
    return cancel;
  }
}
