import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

const skipDelayMs = 100;

/** One tooltip of a group is open at a time, and who goes straight on to the next does not wait again. */
export class TooltipTurns {
  private closeCurrent: (() => void) | null = null;
  private closedAt = -Infinity;

  get skipsDelay(): boolean {
    return this.closeCurrent !== null || performance.now() - this.closedAt < skipDelayMs;
  }

  /** For a tooltip that has opened; it calls the answer when it has closed. */
  take(close: () => void): Disposer {
    this.closeCurrent?.();
    this.closeCurrent = close;
    return () => {
      if (this.closeCurrent !== close) return;
      this.closeCurrent = null;
      this.closedAt = performance.now();
    };
  }
}
