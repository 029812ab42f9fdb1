import type { SqlRow } from "#shared/sync/engine.ts";
import type { TableName } from "#shared/sync/schema.ts";

/** The one source of time in the service; nothing in it asks the system. */
export interface Clock {
  /** Milliseconds since 1970, UTC. */
  now(): number;
}

/** For what goes on by itself. */
export interface TimerClock extends Clock {
  /** Calls back so much later, unless the returned function is called before. */
  after(ms: number, callback: () => void): () => void;
}

export interface ServiceClock extends TimerClock {
  /** As `after`, for a pause that lets people or other machines keep up. Nothing depends on its length: in a test it is short. */
  pause(ms: number, callback: () => void): () => void;
}

/** A clock that stands still until the test sets another time. */
export interface TestClock extends ServiceClock {
  time: number;
  /** Lets time pass, and calls the timers that come due in it. */
  advance(ms: number): void;
  /** Lets time pass that no timer counts, as while the machine sleeps. */
  sleep(ms: number): void;
}

/** A service of its own for one test, with an empty database. */
export interface TestService {
  url: string;
  clock: TestClock;
  /** Changes a row as the service itself does, or deletes it when there are no values. */
  writeRow(table: TableName, id: string, values: SqlRow | null): void;
  /** Looks into its database. */
  select(sql: string, values?: string[]): SqlRow[];
  /** Also cuts connections that are still open, so a test need not end its own first. */
  close(): Promise<void>;
}
