import type { TableDefinition } from "./schema/table.ts";
import type { WriteOperation } from "./write-catalogue.ts";

export type SqlValue = string | number | Uint8Array | null;

export type SqlRow = Record<string, SqlValue>;

export interface QueryResult {
  rows: SqlRow[];
  rowsAffected: number;
  /** The same number as `rowsAffected`. */
  changes: number;
}

/** Stops what it was handed out for; a second call does nothing. */
export type Stop = () => void;

export interface WatchOptions {
  signal?: AbortSignal;
  /** The rows that `getAll` has answered for the same query: no result comes while they are right. */
  known?: readonly SqlRow[];
}

export interface SqlExecutor {
  /** Rejects with SQLite's own text. */
  execute(sql: string, params?: readonly SqlValue[]): Promise<QueryResult>;
  getAll(sql: string, params?: readonly SqlValue[]): Promise<SqlRow[]>;
}

export interface WatchHandler {
  onResult(result: QueryResult): void;
  onError?(error: Error): void;
}

export interface SyncEngineListener {
  statusChanged?(status: SyncEngineStatus): void;
  /** The file, or something in it, can't be read any more, though it has opened. */
  fileBroken?(error: Error): void;
}

/** The local database of one identity, which the engine keeps in step with the service. */
export interface SyncDatabase extends SqlExecutor {
  readonly currentStatus: SyncEngineStatus;

  /** Resolves once the file is open, and rejects when it can't be, or is closed before. The next call tries again. */
  init(): Promise<void>;

  /** Commits all of `run` or nothing; a window that goes away in the middle rolls back. */
  writeTransaction<T>(run: (transaction: SqlExecutor) => Promise<T>): Promise<T>;

  /** Reads again when a table that the query reads has changed, whoever changed it. */
  watch(
    sql: string,
    params: readonly SqlValue[],
    handler: WatchHandler,
    options?: WatchOptions,
  ): void;
  watch(sql: string, params?: readonly SqlValue[]): AsyncIterable<QueryResult>;

  /** Starts to sync. Never rejects because of the network, the token or the service. */
  connect(connector: SyncConnector): Promise<void>;
  disconnect(): Promise<void>;
  /** Also deletes the identity's local data; calls of other windows then reject. */
  disconnectAndClear(): Promise<void>;
  /**
   * Has the next page sync from nothing, and keeps what lies in these tables. Changes that wait for their upload prevent
   * it: then it answers false. From it on no live query gets a result, so all windows have to load their pages anew.
   */
  clearAllBut(tables: readonly string[]): Promise<boolean>;
  close(options?: { disconnect?: boolean }): Promise<void>;

  registerListener(listener: SyncEngineListener): Stop;
  syncStream(name: string, params: StreamParams): SyncStream;

  /** The oldest local transaction that still has to reach the service. */
  getNextCrudTransaction(): Promise<CrudTransaction | null>;
}

export interface SyncDatabaseOptions {
  schema: Readonly<Record<string, TableDefinition>>;
  database: { dbFilename: string };
  /** Without effect: the windows of an identity always share one engine. */
  flags: { enableMultiTabs: boolean };
}

/** What a page loads when it opens its first database. */
export interface SyncEngineModule {
  SyncDatabase: new (options: SyncDatabaseOptions) => SyncDatabase;
  /** Does ahead what opening any database takes, where that is slow. */
  prepare?(): void;
  /** Rejects while a window has the file open. */
  deleteDatabase(dbFilename: string): Promise<void>;
}

export interface SyncConnector {
  fetchCredentials(): Promise<SyncCredentials>;
  /** Sends one transaction. The engine calls it again while some are queued, one call at a time. */
  uploadData(database: SyncDatabase): Promise<void>;
}

export interface SyncCredentials {
  endpoint: string;
  token: string;
}

export interface CrudTransaction {
  crud: CrudEntry[];
  /** Names this transaction for good, so that the service carries it out once however often it is sent. */
  idempotencyKey: string;
  /** Takes the transaction out of the queue. */
  complete(): Promise<void>;
}

export interface CrudEntry {
  /** Rises with every queued operation and is never used again. */
  clientId: number;
  op: WriteOperation;
  table: string;
  id: string;
  opData?: SqlRow;
  /** What the table's tracked columns held before an update. */
  previous?: SqlRow;
  /** The row in which this one lay when it was written. */
  parentId?: string;
}

export type StreamParams = Record<string, SqlValue>;

export interface SyncStream {
  subscribe(options: { ttl: number; priority: number }): Promise<SyncStreamSubscription>;
  /** Drops the subscription for all its holders, and with it the rows that nothing else selects. */
  unsubscribeAll(): Promise<void>;
  /** The same, unless some window holds it by the time that the engine gets to it. */
  dropUnlessHeld(): Promise<void>;
}

export interface SyncStreamSubscription {
  waitForFirstSync(): Promise<void>;
  /** Ends this hold; the rows stay until the ttl has run out. */
  unsubscribe(): void;
}

export interface SyncEngineStatus {
  connected: boolean;
  /** From `connect` to its first outcome; retries do not show. */
  connecting: boolean;
  /** The build of the service at the other end of the line, as far as it and the engine tell. */
  serviceBuild?: number;
  hasSynced: boolean;
  priorityOneSynced: boolean;
  dataFlowStatus: {
    uploading: boolean;
    downloading: boolean;
    /** The last failure, until a connection works. */
    downloadError: Error | null;
  };
  syncStreams: SyncStreamStatus[];
}

export interface SyncStreamStatus {
  subscription: {
    name: string;
    parameters: StreamParams | null;
    active: boolean;
    hasExplicitSubscription: boolean;
    hasSynced: boolean;
    /** Another window holds it now; a window's holds end with the window. */
    heldElsewhere: boolean;
  };
  progress: { downloadedOperations: number; totalOperations: number } | null;
  core: { priority: number };
}
