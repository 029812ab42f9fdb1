export interface BackoffOptions {
  minDelay?: number;
  maxDelay?: number;
  /** By this fraction a delay may be longer or shorter, so that clients do not all come back at once. */
  jitter?: number;
  maxRetries?: number;
}

/** The timer of a line that tries again, after twice as long each time. */
export class ReconnectBackoff {
  attempts = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: BackoffOptions = {}) {}

  /** Takes the place of a retry that is due; answers false when all retries are used up. */
  schedule(retry: () => void): boolean {
    const { minDelay = 1_000, maxDelay = 30_000, jitter = 0.3 } = this.options;
    if (this.attempts >= (this.options.maxRetries ?? Number.POSITIVE_INFINITY)) return false;
    const base = Math.min(minDelay * 2 ** this.attempts, maxDelay);
    this.cancel();
    this.timer = setTimeout(retry, Math.max(0, base + base * jitter * (2 * Math.random() - 1)));
    this.attempts++;
    return true;
  }

  cancel() {
    clearTimeout(this.timer);
  }

  reset() {
    this.attempts = 0;
    this.cancel();
  }
}
