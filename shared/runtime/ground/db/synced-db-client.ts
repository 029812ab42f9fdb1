/*
 * Holds at most one current sync engine and passes reads, writes, live queries and streams on to
 * it. `openLocal` loads the code, closes the engine of another identity, has `ensureEngine`
 * provide one and initialises it. `isOpening` is set meanwhile, so live queries and stream
 * subscriptions wait until `startWaiting` lets them go. `connect` opens first and then connects
 * within a time limit, going on with a second attempt in the background when the first is late.
 * Whatever gives up an engine goes through `dropEngine`, which clears the engine together with the
 * state that belongs to it.
 */
import type {
  QueryResult,
  SqlExecutor,
  SqlRow,
  SqlValue,
  StreamParams,
  SyncDatabase,
  SyncStream,
} from "../../../sync/engine.ts";
import { toError } from "../../../to-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";
import { Turns } from "../stores/turns.ts";
import { DbClient, inertStream, type StreamSubscriptionStat } from "./db-client.ts";
import { LiveQueries } from "./live-queries.ts";
import type { Apply, OnRows, WatchOptions } from "./query.ts";
import { waitAtMost } from "./time-limit.ts";
import type { UploadConnector } from "./upload-connector.ts";
import type { SyncUploadLogEntry } from "./upload-log.ts";

/**
 * A `client` given here is the engine from the start; the other options go on to the upload
 * connector.
 */
export interface SyncedDbClientOptions {
  client?: SyncDatabase;
  endpoint: string;
  /** Receives each attempt to upload. */
  onSyncOp?: (entry: SyncUploadLogEntry) => void;
}

/**
 * After this, `connect` stops waiting and another attempt begins. The warning in `connectAgain`
 * spells out the 30 seconds as text, so the two change together.
 */
const CONNECT_TIMEOUT_MS = 30_000;
/** An engine that hangs must not hold up a window that closes or reconnects. */
const ENGINE_CLOSE_TIMEOUT_MS = 5_000;

/** Queries without a priority start after all that sync has ranked. */
const defaultWatchPriority = 100;

const logTag = "[sync-engine]";

/** A database client over the sync engine, with the engine's life: open, connect, switch, wipe. */
export abstract class SyncedDbClient extends DbClient {
  /**
   * Null before an engine is made and after it is dropped. It can change during any await, so code
   * that waits must look again or hold its own reference.
   */
  protected currentEngine: SyncDatabase | null;
  /**
   * The identity that the current engine was opened for, while `engineIdentityKey()` tells which
   * one is wanted now. A difference between the two makes `openNow` switch.
   */
  private identityKey: string | null = null;
  /**
   * The attempt that further callers join. Setting it to null abandons the attempt without
   * stopping it, so that the next call begins a new one.
   */
  private connectInFlight: Promise<void> | null = null;
  /**
   * Openings are taken as turns here, and calls that come before there is an engine wait for its
   * `idle`.
   */
  private readonly opens = new Turns();
  /**
   * True from just before `ensureEngine` until `init` has ended. In that time `currentEngine` may
   * already be set without being ready.
   */
  private isOpening = false;
  private readonly liveQueries = new LiveQueries();
  /**
   * Resolvers of subscriptions that wait for an engine that is ready; `startWaiting` empties the
   * list.
   */
  private streamWaiters: (() => void)[] = [];
  /** Comes with the engine, which calls it. */
  private connector: UploadConnector | undefined;
  private readonly uploadOptions: Omit<SyncedDbClientOptions, "client">;

  constructor(
    protected readonly runtime: AppRuntime,
    { client, ...options }: SyncedDbClientOptions,
  ) {
    super();
    this.currentEngine = client ?? null;
    this.uploadOptions = options;
  }

  get engine(): SyncDatabase {
    if (this.currentEngine) return this.currentEngine;
    throw new Error("sync engine not initialized — call connect() first");
  }

  override get hasEngine(): boolean {
    return this.currentEngine !== null;
  }

  /** Names the identity whose file should be open; null while nobody's is known. */
  engineIdentityKey(): string | null {
    // With null here `openNow` never closes an engine for a switch.
    return null;
  }

  get lastUploadError() {
    return this.connector?.lastUploadError ?? null;
  }

  // ---- reading and writing

  async execute(sql: string, params?: readonly SqlValue[]): Promise<QueryResult> {
    // Also the answer when the engine was closed during the call, so `rowsAffected: 0` does not
    // prove that the statement ran.
    const nothing = { rows: [], rowsAffected: 0, changes: 0 };
    return (await this.unlessClosed((engine) => engine.execute(sql, params))) ?? nothing;
  }

  async getAll(sql: string, params?: readonly SqlValue[]): Promise<SqlRow[]> {
    return (await this.unlessClosed((engine) => engine.getAll(sql, params))) ?? [];
  }

  async writeTransaction<T>(run: (transaction: SqlExecutor) => Promise<T>): Promise<T> {
    const engine = await this.openedEngine();
    // Unlike `execute`, this has no neutral result to give: `T` is the caller's own, so the lack
    // of an engine is an error.
    if (!engine) throw new Error("sync engine not initialized");
    return engine.writeTransaction(run);
  }

  override watch(sql: string, params?: readonly SqlValue[]): AsyncIterable<QueryResult> {
    // Does not wait for an opening: without an engine the iteration ends at once with nothing.
    return this.currentEngine?.watch(sql, params) ?? noResults();
  }

  override watchRows(
    sql: string,
    params: readonly SqlValue[],
    onRows: OnRows,
    apply: Apply,
    { priority = defaultWatchPriority }: WatchOptions = {},
  ): Disposer {
    // An engine that is still opening is passed as null. The query is then only kept, and starts
    // when `startWaiting` binds the engine.
    const engine = this.isOpening ? null : this.currentEngine;
    return this.liveQueries.add({ sql, params, onRows, apply }, priority, engine);
  }

  // ---- opening and closing the engine

  override ensureEngine() {
    // During `openNow` this does nothing, since the `finally` there starts the waiting queries
    // after `init`. Outside of it, an engine that already exists can serve them now.
    if (!this.isOpening) this.startWaiting();
  }

  override openLocal(): Promise<void> {
    return this.opens.take(() => this.openNow());
  }

  override async resetEngine(): Promise<void> {
    this.isOpening = false;
    // Dropped before it is closed, so that no new call reaches an engine on its way out.
    const engine = this.dropEngine();
    if (engine) await tryFor(ENGINE_CLOSE_TIMEOUT_MS, engine.close({ disconnect: true }));
  }

  /** Fetches what `ensureEngine` makes an engine from. */
  protected async loadEngine(): Promise<void> {}

  private async loadConnector(): Promise<void> {
    const { UploadConnector } = await import("./upload-connector.ts");
    // `??=` keeps one connector for the life of the client, also across a switch of identity, and
    // with it the last upload error.
    this.connector ??= new UploadConnector(this.runtime, this.uploadOptions, (errors) =>
      this.emitSyncErrors(errors),
    );
  }

  private async openNow(): Promise<void> {
    // Both must be there first: `ensureEngine` is synchronous and cannot fetch anything, and
    // `ensureSingleConnect` passes the connector to the engine.
    await Promise.all([this.loadEngine(), this.loadConnector()]);
    // Read after the loading, during which the session may have changed.
    const key = this.engineIdentityKey();
    // With "u1" open and "u2" wanted, the old engine is closed. If either key is null the current
    // engine stays.
    if (this.currentEngine && this.identityKey && key && key !== this.identityKey) {
      await this.closeEngineForIdentitySwitch();
    }
    // Must be set before `ensureEngine`, or waiting queries would be started on an engine whose
    // `init` has not run.
    this.isOpening = true;
    try {
      const startedAt = performance.now();
      this.ensureEngine();
      this.identityKey = key;
      this.report("ensureEngine", startedAt);
      await this.initEngine();
    } finally {
      this.isOpening = false;
      // Runs after a failed `init` too, so what has waited is let go as long as there is an
      // engine.
      this.startWaiting();
    }
  }

  /** However long it takes: a large file may be at work for minutes, and another try would begin anew. */
  private async initEngine(): Promise<void> {
    const { debug } = this.runtime;
    const startedAt = performance.now();
    debug.recordTransition("sync-openlocal-init-start", {});
    await this.engine.init();
    const elapsedMs = performance.now() - startedAt;
    debug.recordTransition("sync-openlocal-init-done", { elapsedMs });
    this.report("engineInit", startedAt);
  }

  private async closeEngineForIdentitySwitch(): Promise<void> {
    // Copied before `dropEngine` clears them, to be put back if closing fails.
    const { identityKey, connectInFlight } = this;
    this.isOpening = false;
    const engine = this.dropEngine();
    try {
      // Awaited without a limit, so the file of the next identity is opened only once this one has
      // closed.
      await engine?.close({ disconnect: true });
    } catch (error) {
      // The old engine is put back with its key, so the next `openLocal` sees the difference again
      // and repeats the switch.
      this.currentEngine = engine;
      this.identityKey = identityKey;
      this.connectInFlight = connectInFlight;
      throw error;
    }
  }

  /**
   * Clears the three fields together, because a key or an attempt left behind would be taken for
   * the next engine's. It closes nothing: the caller gets the engine and does that.
   */
  private dropEngine(): SyncDatabase | null {
    const engine = this.currentEngine;
    this.currentEngine = null;
    this.identityKey = null;
    this.connectInFlight = null;
    return engine;
  }

  /** Lets go of all that has waited for this engine. */
  private startWaiting() {
    if (!this.currentEngine) return;
    this.liveQueries.bind(this.currentEngine);
    // `splice(0)` empties the list while handing over its content, so each waiter is released
    // once.
    for (const release of this.streamWaiters.splice(0)) release();
  }

  // ---- the connection

  async connect(): Promise<void> {
    await this.openLocal();
    try {
      const { isLate } = await waitAtMost(CONNECT_TIMEOUT_MS, this.ensureSingleConnect());
      // Resolves without waiting for the outcome of the second attempt, which records its own
      // success or failure.
      if (isLate) return this.connectAgain();
    } catch (error) {
      this.recordConnectFailure(error);
      console.error(`${logTag} Connect error:`, error);
      throw error;
    }
    this.recordConnected();
    await this.runtime.debug.breakpoint("sync-connected");
  }

  ensureSingleConnect(): Promise<void> {
    if (this.connectInFlight) return this.connectInFlight;
    const connecting = this.engine.connect(this.connector as UploadConnector).finally(() => {
      // It may have been given up, and a newer one be under way.
      if (this.connectInFlight === connecting) this.connectInFlight = null;
    });
    this.connectInFlight = connecting;
    return connecting;
  }

  async reconnect(): Promise<void> {
    // Forgotten first, since `ensureSingleConnect` would otherwise join the old attempt instead of
    // starting one.
    this.connectInFlight = null;
    // A failure or a hang here is passed over after the limit, and connecting goes on.
    if (this.currentEngine) await tryFor(ENGINE_CLOSE_TIMEOUT_MS, this.currentEngine.disconnect());
    await this.connect();
  }

  async disconnect(): Promise<void> {
    this.connectInFlight = null;
    await this.engine.disconnect();
  }

  override async disconnectAndClear(): Promise<void> {
    const engine = this.dropEngine();
    const clearing = engine?.disconnectAndClear();
    // When no opening is under way, the clearing is simply awaited by the caller, including its
    // failure. `dropEngine` leaves `isOpening` as it was, so it can still be asked here.
    if (!engine || !this.isOpening) return clearing;
    // It may never open. Once closed, it deletes its file as that lies there, unless another window has it.
    await engine.close();
    await tryFor(ENGINE_CLOSE_TIMEOUT_MS, Promise.resolve(clearing));
  }

  override async clearAllBut(tables: readonly string[]): Promise<boolean> {
    return this.engine.clearAllBut(tables);
  }

  private async connectAgain(): Promise<void> {
    this.runtime.debug.recordTransition("sync-connect-failed", { reason: "timeout" });
    console.warn(`${logTag} Connect timed out after 30s; reconnecting`);
    // Without this the call below would return the very promise that hangs.
    this.connectInFlight = null;
    await this.currentEngine?.disconnect().catch(() => {});
    // The engine may have been dropped while the disconnect was awaited.
    if (!this.currentEngine) return;
    // Not awaited, so both outcomes are handled here and no rejection is left without a handler.
    this.ensureSingleConnect().then(
      () => this.recordConnected({ viaRetry: true }),
      (error) => {
        this.recordConnectFailure(error, { viaRetry: true });
        console.error(`${logTag} Retry connect error:`, error);
      },
    );
  }

  private recordConnected(details: { viaRetry?: true } = {}) {
    const { hasSynced } = this.syncStatus;
    this.runtime.debug.recordTransition("sync-connected", { hasSynced, ...details });
  }

  private recordConnectFailure(error: unknown, details: { viaRetry?: true } = {}) {
    const reason = toError(error).message;
    this.runtime.debug.recordTransition("sync-connect-failed", { reason, ...details });
  }

  // ---- streams

  override syncStream(name: string, params: StreamParams): SyncStream {
    // Looked up at each call, so a stream object stays usable when the engine is replaced.
    const ofEngine = () => this.currentEngine?.syncStream(name, params) ?? inertStream;
    return {
      subscribe: async (options) => {
        // A loop, because a released waiter resumes later: by then the engine may be gone or
        // another opening have begun, and it must wait again.
        while (!this.currentEngine || this.isOpening) {
          await new Promise<void>((resolve) => this.streamWaiters.push(resolve));
        }
        return this.currentEngine.syncStream(name, params).subscribe(options);
      },
      unsubscribeAll: () => ofEngine().unsubscribeAll(),
      dropUnlessHeld: () => ofEngine().dropUnlessHeld(),
    };
  }

  override streamSubscriptionStats(): StreamSubscriptionStat[] {
    const streams = this.currentEngine?.currentStatus.syncStreams ?? [];
    return streams.map(({ subscription, progress, core }) => ({
      name: subscription.name,
      params: subscription.parameters,
      active: subscription.active,
      hasExplicitSubscription: subscription.hasExplicitSubscription,
      hasSynced: subscription.hasSynced,
      heldElsewhere: subscription.heldElsewhere,
      downloadedOperations: progress?.downloadedOperations ?? 0,
      totalOperations: progress?.totalOperations ?? 0,
      priority: core.priority,
    }));
  }

  override async clearPersistedExplicitSubscriptions(): Promise<void> {
    const explicit = this.streamSubscriptionStats().filter((stat) => stat.hasExplicitSubscription);
    if (explicit.length === 0) return;
    // One stream that fails does not keep the others from being unsubscribed. The count recorded
    // below is of the streams tried.
    await Promise.allSettled(
      explicit.map(({ name, params }) => this.syncStream(name, params ?? {}).unsubscribeAll()),
    );
    this.runtime.debug.recordTransition("sync-explicit-subscriptions-cleared", {
      count: explicit.length,
      streams: explicit.map(({ name }) => name),
    });
  }

  // ---- details

  /** What a page writes before its database is open waits for it; null when none is going to open. */
  private async openedEngine(): Promise<SyncDatabase | null> {
    // Waits only when there is no engine at all. One that exists is returned at once, even while
    // it is still opening.
    if (!this.currentEngine) await this.opens.idle;
    return this.currentEngine;
  }

  /** Null when there is no engine, or when it was closed underneath the call. */
  private async unlessClosed<T>(call: (engine: SyncDatabase) => Promise<T>): Promise<T | null> {
    const engine = await this.openedEngine();
    if (!engine) return null;
    try {
      return await call(engine);
    } catch (error) {
      // Only a failure that tells of a closed engine becomes null; any other, such as an error in
      // the SQL, reaches the caller.
      if (closedUnderneath.test(toError(error).message)) return null;
      throw error;
    }
  }

  private report(step: string, startedAt: number) {
    const durationMs = performance.now() - startedAt;
    this.runtime.analytics.capture(`boot_perf:db.openLocal.${step}`, { durationMs });
  }
}

/**
 * Matched against the text of the error, in any letter case; `\s+` also accepts several spaces or
 * a line break between the words.
 */
const closedUnderneath = /already\s+been\s+closed|lease that has already been returned/i;

/**
 * Ends at once without yielding, so a `for await` over it runs no step.
 */
async function* noResults(): AsyncGenerator<QueryResult> {}

/** Goes on after that time, or a failure. */
async function tryFor(limitMs: number, promise: Promise<unknown>): Promise<void> {
  await waitAtMost(limitMs, promise).catch(() => {});
}
