/*
 * Gives stores one interface to the local database and leaves the engine to subclasses, which
 * supply the SQL calls, the connection and `engine`. Writes go through `write`, which ends in the
 * subclass's `execute`. Reads that stay live go from `watchQuery`, which follows observable state,
 * to `watchRows`, which follows one fixed query and passes on only results that differ. Sync state
 * is read from the engine's current status, and the waiting methods listen to it until a condition
 * holds or time runs out. Many other methods have defaults that do nothing, so a subclass
 * overrides just what it supports.
 */
import { compareStructural, reaction } from "mobx";
import type {
  QueryResult,
  SqlExecutor,
  SqlRow,
  SqlValue,
  StreamParams,
  SyncDatabase,
  SyncEngineStatus,
  SyncStream,
} from "../../../sync/engine.ts";
import type { Disposer } from "../stores/disposers.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";
import { type Apply, type OnRows, type Query, sameRows, type WatchOptions } from "./query.ts";
import { createSqlWriter } from "./sql-writer.ts";

export interface SyncError {
  message?: string;
}

export type SyncErrorListener = (errors: SyncError[]) => void;

export interface DbSyncStatus {
  connected: boolean;
  hasSynced: boolean;
  uploading: boolean;
  connecting: boolean;
}

export interface StreamSubscriptionStat {
  name: string;
  params: StreamParams | null;
  active: boolean;
  hasExplicitSubscription: boolean;
  hasSynced: boolean;
  heldElsewhere: boolean;
  downloadedOperations: number;
  totalOperations: number;
  priority: number | null;
}

interface WatchQueryOptions extends WatchOptions {
  /** Called before the query runs anew because it has changed. */
  onRestart?: () => void;
}

/** The door through which every store reaches the local database; knows no engine. */
export abstract class DbClient implements RuntimeModule {
  /**
   * The arrow looks up `execute` at each call, so it reaches the subclass's method although this
   * field is set before the subclass's own fields exist.
   */
  readonly write = createSqlWriter((sql, params) => this.execute(sql, params));
  private readonly syncErrorListeners = new Set<SyncErrorListener>();

  abstract execute(sql: string, params?: readonly SqlValue[]): Promise<QueryResult>;
  abstract getAll(sql: string, params?: readonly SqlValue[]): Promise<SqlRow[]>;
  abstract writeTransaction<T>(run: (transaction: SqlExecutor) => Promise<T>): Promise<T>;
  abstract connect(): Promise<void>;
  abstract reconnect(): Promise<void>;
  abstract disconnect(): Promise<void>;

  protected abstract get engine(): Pick<SyncDatabase, "currentStatus" | "registerListener">;

  /**
   * While a subclass answers false, `syncStatus` leaves `engine` untouched and reports false
   * throughout.
   */
  get hasEngine(): boolean {
    return true;
  }

  async init(): Promise<void> {}
  close() {}

  ensureEngine() {}
  async openLocal(): Promise<void> {}
  async resetEngine(): Promise<void> {}

  async disconnectAndClear(): Promise<void> {
    await this.disconnect();
  }

  /** False when changes wait for their upload. After it, every window has to load its page anew. */
  async clearAllBut(_tables: readonly string[]): Promise<boolean> {
    return false;
  }

  syncStream(_name: string, _params: StreamParams): SyncStream {
    return inertStream;
  }

  streamSubscriptionStats(): StreamSubscriptionStat[] {
    return [];
  }

  async clearPersistedExplicitSubscriptions(): Promise<void> {}

  /**
   * Throws at the call, not at the first read, so `watchRows` throws as well unless a subclass
   * overrides one of the two.
   */
  watch(_sql: string, _params: readonly SqlValue[] = []): AsyncIterable<QueryResult> {
    throw new Error("watch() not supported on this DbClient");
  }

  /** Delivers the rows of a query, and again whenever they differ from the last ones. */
  watchRows(
    sql: string,
    params: readonly SqlValue[],
    onRows: OnRows,
    apply: Apply,
    _options?: WatchOptions,
  ): Disposer {
    // The iterator is driven by hand, since a `for await` loop would give the disposer nothing to
    // call `return` on.
    const results = this.watch(sql, params)[Symbol.asyncIterator]();
    let isWatching = true;
    const deliverAll = async () => {
      let delivered: SqlRow[] | null = null;
      while (isWatching) {
        const result = await results.next();
        // Asked again after the wait: the watch may have been stopped while the result was on its
        // way.
        if (result.done || !isWatching) return;
        const { rows } = result.value;
        if (delivered && sameRows(delivered, rows)) continue;
        delivered = rows;
        apply(() => onRows(rows));
      }
    };
    // When the query fails the watch ends, and the rows delivered last stay as they are.
    deliverAll().catch(() => {});
    return () => {
      isWatching = false;
      // Lets the source clean up. A generator that is still waiting handles this only later, so
      // the flag above is what prevents another delivery.
      void results.return?.();
    };
  }

  /** Watches the query that `build` answers, and the next one as soon as it answers another. */
  watchQuery(
    build: () => Query,
    onRows: OnRows,
    apply: Apply,
    { onRestart, ...options }: WatchQueryOptions = {},
  ): Disposer {
    let stopWatch: Disposer | null = null;
    let isFirst = true;
    // Only what `build` reads is tracked. The structural comparison matters because `build`
    // returns a new array each time: the same SQL with equal params must not restart the watch.
    // The first run happens within this call.
    const stopReaction = reaction(
      build,
      ([sql, params]) => {
        // Not called for the first query, which replaces nothing.
        if (!isFirst) onRestart?.();
        isFirst = false;
        // The old watch ends before the next begins, so a late result of the old query cannot
        // overwrite rows of the new one.
        stopWatch?.();
        stopWatch = null;
        // A null query stands for no rows: the empty list clears what the query before had
        // delivered.
        if (sql === null) apply(() => onRows([]));
        else stopWatch = this.watchRows(sql, params, onRows, apply, options);
      },
      { fireImmediately: true, equals: compareStructural },
    );
    return () => {
      stopReaction();
      stopWatch?.();
    };
  }

  insert(table: string, row: SqlRow): Promise<QueryResult> {
    return this.write.dbInsert(table, row);
  }

  update(
    table: string,
    patch: SqlRow,
    where: string,
    params?: readonly SqlValue[],
  ): Promise<QueryResult> {
    return this.write.dbUpdate(table, patch, where, params);
  }

  delete(table: string, where: string, params?: readonly SqlValue[]): Promise<QueryResult> {
    return this.write.dbDelete(table, where, params);
  }

  softDelete(table: string, where: string, params?: readonly SqlValue[]): Promise<QueryResult> {
    return this.write.dbSoftDelete(table, where, params);
  }

  /** What the rows take. The file itself does not shrink when rows go, so free pages do not count. */
  async localStorageBytes(): Promise<number> {
    const read = async (pragma: string) => {
      const [row] = await this.getAll(`PRAGMA ${pragma}`);
      return Number(row?.[pragma] ?? Number.NaN);
    };
    // With 1000 pages, 200 of them free, and a page size of 4096, the answer is 800 * 4096 =
    // 3276800 bytes.
    const pages = (await read("page_count")) - (await read("freelist_count"));
    const bytes = pages * (await read("page_size"));
    if (Number.isFinite(bytes)) return bytes;
    throw new Error("Could not measure local SQLite storage with PRAGMA page_count/page_size");
  }

  /** Follows what the service answers to refused writes. */
  onSyncError(listener: SyncErrorListener): Disposer {
    // The set would hold the same function only once. With a wrapper for each call, a listener
    // added twice is called twice, and each disposer removes just its own entry.
    const added: SyncErrorListener = (errors) => listener(errors);
    this.syncErrorListeners.add(added);
    return () => this.syncErrorListeners.delete(added);
  }

  emitSyncErrors(errors: SyncError[]) {
    for (const listener of this.syncErrorListeners) listener(errors);
  }

  get syncStatus(): DbSyncStatus {
    const status = this.hasEngine ? this.engine.currentStatus : null;
    return {
      connected: status?.connected ?? false,
      hasSynced: status?.hasSynced ?? false,
      uploading: status?.dataFlowStatus.uploading ?? false,
      connecting: status?.connecting ?? false,
    };
  }

  async waitForReady(timeoutMs = 20_000): Promise<void> {
    await this.waitForStatus(
      timeoutMs,
      (status) => status.hasSynced,
      ({ connected, hasSynced, connecting }) =>
        `waitForReady timed out after ${timeoutMs}ms; connected=${connected}, hasSynced=${hasSynced}, connecting=${connecting}`,
    );
  }

  /**
   * Looks only at whether an upload is running, so it resolves at once when none is.
   */
  async waitForUploadComplete(timeoutMs = 20_000): Promise<void> {
    await this.waitForStatus(
      timeoutMs,
      (status) => !status.dataFlowStatus.uploading,
      () => `waitForUploadComplete timed out after ${timeoutMs}ms`,
    );
  }

  private async waitForStatus(
    timeoutMs: number,
    isReached: (status: SyncEngineStatus) => boolean,
    describeTimeout: (status: SyncEngineStatus) => string,
  ): Promise<void> {
    // Kept in a constant so that the check, the listener and the timeout message all concern the
    // same engine.
    const { engine } = this;
    if (isReached(engine.currentStatus)) return;
    await new Promise<void>((resolve, reject) => {
      const timer = setTimeout(() => {
        stopListening();
        reject(new Error(describeTimeout(engine.currentStatus)));
      }, timeoutMs);
      // Both callbacks use this constant, so neither may run before `registerListener` has
      // returned. Whichever ends the wait also removes the other: the timer stops the listening,
      // and the listener clears the timer.
      const stopListening = engine.registerListener({
        statusChanged: (status) => {
          if (!isReached(status)) return;
          clearTimeout(timer);
          stopListening();
          resolve();
        },
      });
    });
  }
}

/** A stream where nothing is synced. */
export const inertStream: SyncStream = {
  // Waiting for the first sync resolves at once, so a caller is not held up where nothing syncs.
  subscribe: async () => ({ async waitForFirstSync() {}, unsubscribe() {} }),
  async unsubscribeAll() {},
  async dropUnlessHeld() {},
};
