import type { Stop } from "#shared/sync/engine.ts";
import type { Surroundings } from "./surroundings.ts";

/** Tries something again after 1 s, and later and later after each further failure. */
export class Retries {
  private static readonly firstMs = 1000;
  private static readonly longestMs = 30_000;
  /** Clients that lost the service together shall not come back together. */
  private static readonly spread = 0.3;

  private failures = 0;
  private stop: Stop | null = null;

  constructor(
    private readonly surroundings: Surroundings,
    private readonly again: () => void,
  ) {}

  get isWaiting(): boolean {
    return this.stop !== null;
  }

  failed() {
    this.stop?.();
    const delay = Math.min(Retries.firstMs * 2 ** this.failures++, Retries.longestMs);
    const factor = 1 + Retries.spread * (2 * this.surroundings.random() - 1);
    this.stop = this.surroundings.after(delay * factor, () => {
      this.stop = null;
      this.again();
    });
  }

  /** Forgets the failures and whatever is due. */
  reset() {
    this.failures = 0;
    this.stop?.();
    this.stop = null;
  }
}
