import type { SqlRow } from "#shared/sync/engine.ts";
import type { TableName } from "#shared/sync/schema.ts";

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
  /** Changes a row as the service itself does, or deletes it when there are no values. */
  writeRow(table: TableName, id: string, values: SqlRow | null): void;
  /** Also cuts connections that are still open, so a test need not end its own first. */
  close(): Promise<void>;
}
