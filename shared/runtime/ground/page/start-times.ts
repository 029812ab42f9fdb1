import type { AnalyticsClient } from "../../../types/analytics.ts";

type Times = Record<string, number>;

const slowestSteps = 20;
const slowestHops = 15;

/** Measures the start of a runtime: its steps, and the microtasks that they leave behind. */
export class StartTimes {
  private readonly startedAt = performance.now();
  private readonly steps: Times = {};
  private readonly hops: Times = {};
  private lastHopAt = 0;

  constructor(private readonly analytics: AnalyticsClient) {}

  async awaitStep(name: string, run: () => unknown): Promise<void> {
    const startedAt = performance.now();
    await run();
    this.steps[`await:${name}`] = performance.now() - startedAt;
  }

  /** Runs a step without waiting for what it returns; one under a millisecond is not worth a line. */
  step(name: string, run: () => unknown) {
    const startedAt = performance.now();
    run();
    const elapsed = performance.now() - startedAt;
    if (elapsed >= 1) this.steps[name] = elapsed;

    // Runs right after the microtasks that the step itself has queued.
    queueMicrotask(() => {
      const now = performance.now();
      if (now - this.lastHopAt >= 1) this.hops[name] = now - this.lastHopAt;
      this.lastHopAt = now;
    });
  }

  /** Called when the last step has run; the microtasks are reported once they have drained. */
  report() {
    const totalMs = performance.now() - this.startedAt;
    const top = largest(this.steps, slowestSteps);
    const [slowest, slowestMs] = Object.entries(top)[0] ?? [null, null];
    this.analytics.capture("boot_perf:runtime.init.stores", {
      totalMs,
      storeCount: Object.keys(this.steps).length,
      slowest,
      slowestMs,
      top,
      topJson: JSON.stringify(top),
    });

    const drainStartedAt = performance.now();
    this.lastHopAt = drainStartedAt;
    setTimeout(() => {
      this.analytics.capture("boot_perf:runtime.init.microtasks", {
        drainMs: performance.now() - drainStartedAt,
        firstHopJson: JSON.stringify(largest(this.hops, slowestHops)),
      });
    }, 0);
  }
}

function largest(times: Times, count: number): Times {
  const sorted = Object.entries(times).sort(([, a], [, b]) => b - a);
  return Object.fromEntries(sorted.slice(0, count));
}
