/** The time of a test, for shell code that waits. The twin itself never does. */
export class MemoryClock {
  /** Milliseconds since 1970, UTC. */
  now = Date.UTC(2026, 0, 1);
  private readonly timers = new Set<{ time: number; run(): void }>();

  /** Answers what cancels the timer. */
  after(ms: number, run: () => void): () => void {
    const timer = { time: this.now + ms, run };
    this.timers.add(timer);
    return () => this.timers.delete(timer);
  }

  advance(ms: number) {
    const end = this.now + ms;
    for (let timer = this.nextTimer(end); timer; timer = this.nextTimer(end)) {
      this.timers.delete(timer);
      this.now = timer.time;
      timer.run();
    }
    this.now = end;
  }

  private nextTimer(end: number) {
    const due = [...this.timers].filter(({ time }) => time <= end);
    return due.sort((a, b) => a.time - b.time)[0];
  }
}
