/** The one source of time in the service; nothing in it asks the system. */
export interface Clock {
  /** Milliseconds since 1970, UTC. */
  now(): number;
}

/** A clock that stands still until the test sets another time. */
export interface TestClock extends Clock {
  time: number;
}

/** A service of its own for one test, with an empty database. */
export interface TestService {
  url: string;
  clock: TestClock;
  /** Also cuts connections that are still open, so a test need not end its own first. */
  close(): Promise<void>;
}
