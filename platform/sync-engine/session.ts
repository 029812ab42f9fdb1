import type {
  CrudEntry,
  QueryResult,
  SqlValue,
  StreamParams,
  SyncCredentials,
  SyncEngineStatus,
} from "#shared/sync/engine.ts";

// What a window and the core say to each other. All values survive structured cloning, and either side
// is nothing but named calls with a promise, so that both fit through a message port.

/** The core as one window sees it. */
export interface EngineSession {
  /**
   * Runs one statement in a transaction of its own, in which the result is kept as well: the same call
   * again, to the next core perhaps, gets that result and changes nothing.
   */
  execute(call: WriteCall, sql: string, params: readonly SqlValue[]): Promise<ReadResult>;
  executeIn(transaction: number, sql: string, params: readonly SqlValue[]): Promise<QueryResult>;

  /** Waits until no other transaction is open; answers the number of the new one. */
  begin(): Promise<number>;
  commit(call: WriteCall, transaction: number): Promise<void>;
  /** Whether a core that is gone has carried out this `commit`. */
  hasCommitted(call: WriteCall): Promise<boolean>;
  rollback(transaction: number): Promise<void>;

  /**
   * The window chooses the number; results come through `queryResult`, the first one at once. A window
   * that has just read the query says when, and hears only of what has changed since.
   */
  watch(watch: number, sql: string, params: readonly SqlValue[], readAt?: number): Promise<void>;
  unwatch(watch: number): Promise<void>;

  /** Holds a subscription; the window chooses the number of the hold. */
  subscribe(hold: number, stream: StreamName, options: HoldOptions): Promise<void>;
  /** Rejects when the service refuses the stream. */
  firstSync(hold: number): Promise<void>;
  unsubscribe(hold: number): Promise<void>;
  unsubscribeAll(stream: StreamName): Promise<void>;
  dropUnlessHeld(stream: StreamName): Promise<void>;

  /** From now on the core may ask this window for credentials and uploads. */
  connect(): Promise<void>;
  disconnect(): Promise<void>;

  nextTransaction(): Promise<QueuedTransaction | null>;
  /** Takes everything up to this operation out of the queue; a second call does nothing. */
  complete(clientId: number): Promise<void>;

  /** Ends the core and deletes the file. From then on the calls of all windows reject. */
  clear(): Promise<void>;
  clearAllBut(tables: readonly string[]): Promise<boolean>;
  /** Ends all that this window has: open transaction, live queries, holds and connection. */
  close(): Promise<void>;
}

/** The calls whose answers nobody waits for. */
export const notices: readonly (keyof EngineSession | keyof EngineWindow)[] = [
  "watch",
  "unwatch",
  "unsubscribe",
  "queryResult",
  "queryFailed",
  "statusChanged",
];

/** A window as the core sees it. */
export interface EngineWindow {
  queryResult(watch: number, result: QueryResult): void;
  queryFailed(watch: number, error: Error): void;
  statusChanged(status: SyncEngineStatus): void;
  fetchCredentials(): Promise<SyncCredentials>;
  /** Has the window's connector send one transaction. */
  uploadData(): Promise<void>;
  /** Another window has cleared the database, or the file is lost for a reason: every further call rejects. */
  databaseCleared(lost?: Error): void;
}

export interface ReadResult extends QueryResult {
  /** For a later `watch` of the same query; a statement that writes has none. */
  readAt?: number;
}

export interface WriteCall {
  /** Rises within a window. */
  id: number;
  /** The window has the answers of all calls up to this one: their results may be forgotten. */
  answered: number;
}

export interface StreamName {
  name: string;
  params: StreamParams;
}

export interface HoldOptions {
  /** Seconds. */
  ttl: number;
  priority: number;
}

export interface QueuedTransaction {
  crud: CrudEntry[];
  idempotencyKey: string;
}

/** How a window reaches the core of its file, whichever window hosts it at the time. */
export interface EngineAccess {
  /**
   * Opens a session with the present core, or with the next one while there is none. `lost` comes once,
   * when that core's host has ended: calls under way then never settle, and the window opens a new session.
   */
  openSession(window: EngineWindow, lost: () => void): Promise<EngineSession>;
}
