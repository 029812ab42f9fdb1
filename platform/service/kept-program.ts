import type { ChildProcess } from "node:child_process";
import { once } from "node:events";
import { graceMs } from "#shared/device/process-guard.ts";
import type { TimerClock } from "./contract.ts";

const firstRetryMs = 1000;
const lastRetryMs = 30_000;

/** Keeps a program running while that is switched on. */
export class KeptProgram {
  /** Ends the program, or what waits to start it; null while it is switched off. */
  private end: (() => void) | null = null;
  private ended: Promise<unknown> = Promise.resolve();

  constructor(
    /** Gets together what the program needs. The answer starts it. */
    private readonly prepare: () => Promise<() => ChildProcess>,
    private readonly clock: TimerClock,
  ) {}

  switchOn(): void {
    if (!this.end) this.start(firstRetryMs);
  }

  /** Settles once nothing of it runs any more. */
  async switchOff(): Promise<void> {
    this.end?.();
    this.end = null;
    await this.ended;
  }

  private start(retryMs: number) {
    let isWanted = true;
    this.end = () => {
      isWanted = false;
    };
    void this.prepare().then((spawn) => {
      if (isWanted) this.run(spawn(), retryMs);
    });
  }

  private run(child: ChildProcess, retryMs: number) {
    const startedAt = this.clock.now();
    const end = () => this.kill(child);
    this.end = end;
    this.ended = once(child, "close").catch(() => {});
    child.on("error", () => {});
    child.once("close", () => {
      if (this.end !== end) return;
      const hasRunWell = this.clock.now() - startedAt > lastRetryMs;
      const delayMs = hasRunWell ? firstRetryMs : retryMs;
      const nextMs = Math.min(2 * delayMs, lastRetryMs);
      this.end = this.clock.after(delayMs, () => this.start(nextMs));
    });
  }

  /** A program that hangs does not hear the first signal. */
  private kill(child: ChildProcess) {
    child.kill();
    const timer = setTimeout(() => child.kill("SIGKILL"), graceMs);
    child.once("close", () => clearTimeout(timer));
  }
}
