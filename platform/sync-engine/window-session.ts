/*
 * Carries out what one window asks of the SyncCore: statements, transactions, live queries, stream
 * holds and the upload queue. Reads and writes go through core.file, while executeIn() runs
 * directly in the transaction that begin() opened. Results of writes are kept in sync_results
 * under the window's id, where a repeated execute() and hasCommitted() find them. publishStatus()
 * sends a changed status to the window and settles those who wait in firstSyncs. close() takes the
 * window's queries, holds and kept results out of the core again.
 */
import type { QueryResult, SqlValue } from "#shared/sync/engine.ts";
import type { SyncCore } from "./core.ts";
import type { LiveQuery } from "./live-queries.ts";
import type {
  EngineSession,
  EngineWindow,
  HoldOptions,
  QueuedTransaction,
  ReadResult,
  StreamName,
  WriteCall,
} from "./session.ts";
import type { StreamHold } from "./streams.ts";

interface Hold {
  stream: number;
  claim: StreamHold;
}

interface FirstSync {
  stream: number;
  resolve(): void;
  reject(error: Error): void;
}

/**
 * Kept for a commit, where only the existence of the row counts.
 */
const nothing: QueryResult = { rows: [], rowsAffected: 0, changes: 0 };

/** What one window has in the core. */
export class WindowSession implements EngineSession {
  private isClosed = false;
  /** The number of the open transaction, and of the last one when none is open. */
  private transaction = 0;
  private isInTransaction = false;
  private readonly queries = new Map<number, LiveQuery>();
  private readonly holds = new Map<number, Hold>();
  private readonly firstSyncs = new Set<FirstSync>();
  private lastStatus = "";

  constructor(
    readonly id: string,
    readonly window: EngineWindow,
    private readonly core: SyncCore,
  ) {}

  async execute(call: WriteCall, sql: string, params: readonly SqlValue[]): Promise<ReadResult> {
    const { file, liveQueries } = this.core;
    // Reads keep no result, since running one twice does no harm. readAt is taken in the same turn
    // as the rows, so that it fits the state they show.
    if (!file.writes(sql)) {
      return file.read(() => ({ ...file.run(sql, params), readAt: liveQueries.position }));
    }
    return file.write(() => {
      // The same call may come again after a core has gone without answering. If its result was
      // kept, the statement is not run a second time.
      const before = this.resultOf(call);
      if (before) return before;
      const result = file.run(sql, params);
      // What changed nothing may be asked again, and so costs no write to the disk.
      if (file.hasChanges) this.keepResult(call, result);
      return result;
    });
  }

  async executeIn(
    transaction: number,
    sql: string,
    params: readonly SqlValue[],
  ): Promise<QueryResult> {
    this.checkTransaction(transaction);
    return this.core.file.run(sql, params);
  }

  async begin(): Promise<number> {
    await this.core.file.hold(() => {
      // Checked in the turn itself, as the window may have closed while this waited.
      this.checkOpen();
      this.isInTransaction = true;
      this.transaction++;
    });
    return this.transaction;
  }

  async commit(call: WriteCall, transaction: number): Promise<void> {
    this.checkTransaction(transaction);
    this.isInTransaction = false;
    // hasCommitted() later looks for exactly this row; a rollback releases the file without
    // writing one.
    this.core.file.release(() => this.keepResult(call, nothing));
  }

  hasCommitted(call: WriteCall): Promise<boolean> {
    return this.core.file.read(() => this.resultOf(call) !== null);
  }

  async rollback(transaction: number): Promise<void> {
    this.checkTransaction(transaction);
    this.isInTransaction = false;
    this.core.file.release();
  }

  async watch(
    watch: number,
    sql: string,
    params: readonly SqlValue[],
    readAt?: number,
  ): Promise<void> {
    this.checkOpen();
    const query: LiveQuery = {
      sql,
      params,
      readAt,
      onResult: (result) => this.window.queryResult(watch, result),
      onError: (error) => this.window.queryFailed(watch, error),
    };
    this.queries.set(watch, query);
    this.core.liveQueries.add(query);
  }

  async unwatch(watch: number): Promise<void> {
    const query = this.queries.get(watch);
    if (query) this.core.liveQueries.remove(query);
    this.queries.delete(watch);
  }

  subscribe(hold: number, stream: StreamName, options: HoldOptions): Promise<void> {
    return this.core.file.write(() => {
      // close() may have run while this waited; a hold added after that would have nobody to
      // release it.
      this.checkOpen();
      const claim = { ...options, windowId: this.id };
      this.holds.set(hold, { stream: this.core.downloads.hold(stream, claim), claim });
    });
  }

  async firstSync(hold: number): Promise<void> {
    // The hold itself may still wait for its turn.
    const stream = await this.core.file.read(() => this.holds.get(hold)?.stream);
    if (stream === undefined) throw new Error("The subscription has ended");
    await new Promise<void>((resolve, reject) => {
      // Settled at once if the stream has synced or is refused already; otherwise the entry waits
      // for a later publishStatus().
      this.firstSyncs.add({ stream, resolve, reject });
      this.settleFirstSyncs();
    });
  }

  unsubscribe(hold: number): Promise<void> {
    return this.core.file.write(() => {
      this.release(hold);
    });
  }

  unsubscribeAll(name: StreamName): Promise<void> {
    return this.core.file.write(() => {
      const stream = this.core.streams.find(name);
      if (stream) this.core.streams.drop(stream);
    });
  }

  dropUnlessHeld(name: StreamName): Promise<void> {
    return this.core.file.write(() => {
      const stream = this.core.streams.find(name);
      // An unknown stream gives undefined, not 0, and so nothing is dropped.
      if (stream?.holds.size === 0) this.core.streams.drop(stream);
    });
  }

  async connect(): Promise<void> {
    this.checkOpen();
    this.core.connect(this.window);
    this.publishStatus();
  }

  async disconnect(): Promise<void> {
    this.core.windows.remove(this.window);
    this.core.disconnectUnused();
    this.publishStatus();
  }

  nextTransaction(): Promise<QueuedTransaction | null> {
    return this.core.file.read(() => this.core.queue.next());
  }

  complete(clientId: number): Promise<void> {
    return this.core.file.write(() => this.core.complete(clientId));
  }

  async clear(): Promise<void> {
    this.checkOpen();
    await this.core.clear(this);
  }

  clearAllBut(tables: readonly string[]): Promise<boolean> {
    return this.core.clearAllBut(tables);
  }

  async close(): Promise<void> {
    if (this.isClosed) return;
    // Set first, so that calls still waiting fail at checkOpen(). An open transaction is rolled
    // back next, which releases the file before the write below asks for it.
    this.isClosed = true;
    if (this.isInTransaction) await this.rollback(this.transaction);
    for (const query of this.queries.values()) this.core.liveQueries.remove(query);
    this.core.windows.lose(this.window);
    this.core.disconnectUnused();
    this.core.endSession(this);
    await this.core.file.write(() => {
      for (const hold of [...this.holds.keys()]) this.release(hold);
      this.core.file.run("DELETE FROM sync_results WHERE window = ?", [this.id]);
    });
  }

  /** Tells the window the engine's status if it has changed. */
  publishStatus() {
    const status = this.core.statusFor(this);
    // JSON.stringify turns a plain Error into {}, so its message is added; otherwise a change from
    // one error to another would go unnoticed.
    const text = JSON.stringify([status, status.dataFlowStatus.downloadError?.message]);
    if (text !== this.lastStatus) {
      this.lastStatus = text;
      this.window.statusChanged(status);
    }
    // Stands outside the condition, so that a wait can also be settled when the status reads the
    // same as before.
    this.settleFirstSyncs();
  }

  private release(hold: number) {
    const held = this.holds.get(hold);
    const stream = held && this.core.streams.get(held.stream);
    if (stream) this.core.streams.release(stream, held.claim);
    this.holds.delete(hold);
  }

  private settleFirstSyncs() {
    for (const wait of this.firstSyncs) {
      const stream = this.core.streams.get(wait.stream);
      const refusal = stream ? this.core.downloads.refusalOf(stream) : "The subscription has ended";
      // Neither synced nor refused means waiting on. A stream that has synced resolves even if it
      // is refused now; one that is gone rejects.
      if (!stream?.hasSynced && refusal === undefined) continue;
      this.firstSyncs.delete(wait);
      if (stream?.hasSynced) wait.resolve();
      else wait.reject(new Error(refusal));
    }
  }

  private resultOf({ id }: WriteCall): QueryResult | null {
    const { rows } = this.core.file.run(
      "SELECT result FROM sync_results WHERE window = ? AND call = ?",
      [this.id, id],
    );
    return rows[0] ? JSON.parse(rows[0].result as string) : null;
  }

  private keepResult({ id, answered }: WriteCall, result: QueryResult) {
    const { file } = this.core;
    // Only results up to answered go. With id 9 and answered 3, call 4 keeps its row, as the
    // window may still ask for it again.
    file.run("DELETE FROM sync_results WHERE window = ? AND call <= ?", [this.id, answered]);
    file.run("INSERT INTO sync_results VALUES (?, ?, ?)", [this.id, id, JSON.stringify(result)]);
  }

  private checkOpen() {
    if (this.isClosed) throw new Error("The window has ended");
  }

  private checkTransaction(transaction: number) {
    // The number matters too: after transaction 1 has ended and 2 has begun, a late call for 1
    // must not touch 2.
    if (this.isInTransaction && this.transaction === transaction) return;
    throw new Error("The transaction has ended");
  }
}
