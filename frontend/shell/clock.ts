/** The shell's time; a test passes that of the host's twin. */
export interface Clock {
  /** Milliseconds since 1970, UTC. */
  readonly now: number;
  /** Answers what cancels the timer. */
  after(ms: number, run: () => void): () => void;
}

export const systemClock: Clock = {
  get now() {
    return Date.now();
  },
  after(ms, run) {
    const timer = setTimeout(run, ms);
    return () => clearTimeout(timer);
  },
};
