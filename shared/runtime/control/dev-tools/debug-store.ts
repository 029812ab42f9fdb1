import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

export interface TimelineEntry {
  type: "breakpoint" | "transition";
  name: string;
  timestamp: number;
  /** Milliseconds since the first entry after the last clear, also when that one was dropped. */
  relativeMs: number;
  state?: unknown;
}

interface PendingBreakpoint {
  name: string;
  hitAt: number;
  release: () => void;
}

const timelineLimit = 200;

/** A short timeline of what the stores did, and named points at which a test can hold them. */
export class DebugStore implements RuntimeModule {
  private readonly enabled = new Set<string>();
  private pending: PendingBreakpoint | null = null;
  private hitCallback: ((name: string) => void) | null = null;
  private timeline: TimelineEntry[] = [];
  /** 0 while the timeline is empty. */
  private timelineStart = 0;

  init() {}

  close() {
    this.clearBreakpoints();
    this.clearTimeline();
  }

  enableBreakpoint(name: string) {
    this.enabled.add(name);
  }

  enableBreakpoints(names: Iterable<string>) {
    for (const name of names) this.enabled.add(name);
  }

  disableBreakpoint(name: string) {
    this.enabled.delete(name);
  }

  clearBreakpoints() {
    this.enabled.clear();
    this.resume();
  }

  getEnabledBreakpoints(): string[] {
    return [...this.enabled];
  }

  getPendingBreakpoint(): Pick<PendingBreakpoint, "name" | "hitAt"> | null {
    return this.pending && { name: this.pending.name, hitAt: this.pending.hitAt };
  }

  onBreakpointHit(callback: (name: string) => void) {
    this.hitCallback = callback;
  }

  /** Resolves at once, or when resumed if the breakpoint is enabled. */
  async breakpoint(name: string): Promise<void> {
    const hitAt = this.record({ type: "breakpoint", name });
    if (!this.enabled.has(name)) return;
    // One caller waits at a time: a second hit lets the first go on, so that none waits for ever.
    this.resume();
    await new Promise<void>((release) => {
      this.pending = { name, hitAt, release };
      this.hitCallback?.(name);
    });
  }

  resume(): boolean {
    const pending = this.pending;
    this.pending = null;
    pending?.release();
    return pending !== null;
  }

  recordTransition(name: string, state?: unknown) {
    this.record({ type: "transition", name, state });
  }

  getTimeline(): TimelineEntry[] {
    return [...this.timeline];
  }

  clearTimeline() {
    this.timeline = [];
    this.timelineStart = 0;
  }

  private record(entry: Pick<TimelineEntry, "type" | "name" | "state">): number {
    const timestamp = Date.now();
    this.timelineStart ||= timestamp;
    this.timeline.push({ ...entry, timestamp, relativeMs: timestamp - this.timelineStart });
    if (this.timeline.length > timelineLimit) this.timeline.shift();
    return timestamp;
  }
}
