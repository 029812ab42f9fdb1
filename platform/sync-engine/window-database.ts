/*
 * Turns calls on the database into questions to the present EngineSession and repeats them on the
 * next session when a core goes before answering. ask() keeps a call in pending until its answer
 * comes; openSession() gives a new session the live queries, holds and connection kept here, then
 * asks the pending calls again. Writes carry a number, so that a repeat can find the result of the
 * first run instead of running twice. News from the core comes back through the window object.
 * After end(), ask() rejects at once, and calls still open are rejected too.
 */
import { isBrokenFile } from "#shared/sync/broken-file.ts";
import type {
  CrudTransaction,
  QueryResult,
  SqlExecutor,
  SqlRow,
  SqlValue,
  Stop,
  StreamParams,
  SyncConnector,
  SyncDatabase,
  SyncEngineListener,
  SyncEngineStatus,
  SyncStream,
  WatchHandler,
  WatchOptions,
} from "#shared/sync/engine.ts";
import type {
  EngineAccess,
  EngineSession,
  EngineWindow,
  StreamName,
  WriteCall,
} from "./session.ts";

interface LiveQuery {
  sql: string;
  params: readonly SqlValue[];
  handler: WatchHandler;
  /** The database has been closed. */
  onEnd?(): void;
}

/** When rows were read, as that core counts. */
interface ReadMark {
  /**
   * readAt is a position of this session's core alone, so startWatch() compares the session before
   * it uses the number.
   */
  session: EngineSession;
  readAt: number;
}

interface HeldStream {
  stream: StreamName;
  options: { ttl: number; priority: number };
}

/** A call that has no answer yet. */
interface PendingCall {
  /** Asks the next core when the one that was asked has gone. */
  askAgain(session: EngineSession): void;
  reject(error: Error): void;
}

/**
 * The local database as one window has it. The core that does the work may lie in another window; when
 * that one ends, this goes on with the next core, and whoever uses the database notices nothing but a
 * rolled back transaction.
 */
export class WindowDatabase implements SyncDatabase {
  currentStatus: SyncEngineStatus = {
    connected: false,
    connecting: false,
    hasSynced: false,
    priorityOneSynced: false,
    dataFlowStatus: { uploading: false, downloading: false, downloadError: null },
    syncStreams: [],
  };

  private session: EngineSession | null = null;
  /**
   * Shared by all who ask while a session is being opened, so that only one is.
   */
  private opening: Promise<void> | null = null;
  private isClosed = false;
  /** The last core was connected. The line is not lost before the first try of the next one has failed. */
  private isMovingLine = false;
  private connector: SyncConnector | null = null;
  /** Numbers calls that write, live queries and holds. */
  private lastNumber = 0;
  private readonly pending = new Set<PendingCall>();
  private readonly unansweredWrites = new Set<number>();
  private readonly queries = new Map<number, LiveQuery>();
  /**
   * Keyed by the very array that execute() handed out: a copy of the rows has no mark and is
   * watched without a position.
   */
  private readonly readMarks = new WeakMap<readonly SqlRow[], ReadMark>();
  private readonly holds = new Map<number, HeldStream>();
  private readonly listeners = new Set<SyncEngineListener>();

  constructor(private readonly access: EngineAccess) {}

  init(): Promise<void> {
    return this.ask(async () => {});
  }

  async execute(sql: string, params: readonly SqlValue[] = []): Promise<QueryResult> {
    // Numbered once, outside ask(), so that a repeat on the next core carries the same id and gets
    // the kept result instead of writing twice.
    const call = this.writeCall();
    try {
      return await this.ask(async (session) => {
        const { readAt, ...result } = await session.execute(call, sql, params);
        if (readAt !== undefined) this.readMarks.set(result.rows, { session, readAt });
        return result;
      });
    } finally {
      this.unansweredWrites.delete(call.id);
    }
  }

  async getAll(sql: string, params?: readonly SqlValue[]): Promise<SqlRow[]> {
    return (await this.execute(sql, params)).rows;
  }

  async writeTransaction<T>(run: (transaction: SqlExecutor) => Promise<T>): Promise<T> {
    const { session, transaction } = await this.ask(async (session) => ({
      session,
      transaction: await session.begin(),
    }));
    const rolledBack = () =>
      Promise.reject(new Error("The transaction was rolled back, as its database has moved"));
    // While the session that began the transaction is present, question() goes to it. Another core
    // doesn't have the earlier statements, so there next() decides, and by default it rejects.
    const askThis = <Answer>(
      question: () => Promise<Answer>,
      next: (session: EngineSession) => Promise<Answer> = rolledBack,
    ) => this.ask((current) => (current === session ? question() : next(current)));

    const execute = (sql: string, params: readonly SqlValue[] = []) =>
      askThis(() => session.executeIn(transaction, sql, params));
    const getAll = async (sql: string, params?: readonly SqlValue[]) =>
      (await execute(sql, params)).rows;

    let result: T;
    try {
      result = await run({ execute, getAll });
    } catch (error) {
      // A failed rollback must not hide the error of run(), and after a move there is nothing left
      // to roll back.
      await askThis(() => session.rollback(transaction)).catch(() => {});
      throw error;
    }
    const call = this.writeCall();
    try {
      // The core may have gone after the commit but before its answer. The next one looks for the
      // result kept under this id: if it is there, the transaction counts as done; if not, it was
      // rolled back.
      await askThis(
        () => session.commit(call, transaction),
        async (next) => ((await next.hasCommitted(call)) ? undefined : rolledBack()),
      );
    } finally {
      this.unansweredWrites.delete(call.id);
    }
    return result;
  }

  watch(
    sql: string,
    params: readonly SqlValue[],
    handler: WatchHandler,
    options?: WatchOptions,
  ): void;
  watch(sql: string, params?: readonly SqlValue[]): AsyncIterable<QueryResult>;
  watch(
    sql: string,
    params: readonly SqlValue[] = [],
    handler?: WatchHandler,
    { signal, known }: WatchOptions = {},
  ): AsyncIterable<QueryResult> | undefined {
    if (!handler) return this.results(sql, params);
    if (signal?.aborted) return;
    const stop = this.startWatch({ sql, params, handler }, known);
    signal?.addEventListener("abort", stop, { once: true });
    return;
  }

  async connect(connector: SyncConnector): Promise<void> {
    this.connector = connector;
    await this.ask((session) => session.connect());
  }

  async disconnect(): Promise<void> {
    if (this.isClosed) return;
    // Dropped first, or openSession() would connect a core that comes meanwhile.
    this.connector = null;
    this.isMovingLine = false;
    await this.ask((session) => session.disconnect());
  }

  async disconnectAndClear(): Promise<void> {
    if (this.isClosed) return;
    await this.ask((session) => session.clear());
    this.end();
  }

  clearAllBut(tables: readonly string[]): Promise<boolean> {
    return this.ask((session) => session.clearAllBut(tables));
  }

  async close(): Promise<void> {
    if (this.isClosed) return;
    // Taken before end(), which sets the field to null. A session still being opened is closed by
    // openSession() itself.
    const { session } = this;
    this.end();
    await session?.close();
  }

  registerListener(listener: SyncEngineListener): Stop {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  syncStream(name: string, params: StreamParams): SyncStream {
    const stream = { name, params };
    return {
      subscribe: async (options) => {
        const hold = ++this.lastNumber;
        await this.ask((session) => session.subscribe(hold, stream, options));
        // Kept only once answered: until then the pending call itself is repeated on the next
        // core, under the same number.
        this.holds.set(hold, { stream, options });
        return {
          waitForFirstSync: () => this.ask((session) => session.firstSync(hold)),
          unsubscribe: () => {
            if (this.holds.delete(hold)) this.tell((session) => session.unsubscribe(hold));
          },
        };
      },
      unsubscribeAll: () => this.ask((session) => session.unsubscribeAll(stream)),
      dropUnlessHeld: () => this.ask((session) => session.dropUnlessHeld(stream)),
    };
  }

  async getNextCrudTransaction(): Promise<CrudTransaction | null> {
    const transaction = await this.ask((session) => session.nextTransaction());
    const last = transaction?.crud.at(-1)?.clientId;
    if (!transaction || last === undefined) return null;
    return { ...transaction, complete: () => this.ask((session) => session.complete(last)) };
  }

  private open(): Promise<void> {
    // A failed opening rejects the calls that wait and clears the field, so that the next call
    // tries anew.
    this.opening ??= this.openSession().catch((error) => {
      this.opening = null;
      for (const { reject } of this.pending) reject(error);
      this.pending.clear();
      throw error;
    });
    return this.opening;
  }

  private async openSession() {
    const session = await this.access.openSession(this.window, () => {
      this.session = null;
      this.opening = null;
      // Taken from the last status of the core that has gone. The next core is sought at once,
      // even with no call waiting, so that live queries go on.
      this.isMovingLine = this.currentStatus.connected;
      if (!this.isClosed) this.open().catch(() => {});
    });
    if (this.isClosed) return session.close();
    // Set before the loops below, as tell() and the answers look at it. Live queries go without
    // readAt, which only the old core could place. The pending calls come last, so that a repeated
    // firstSync follows the subscribe of its hold.
    this.session = session;
    for (const [number, { sql, params }] of this.queries) {
      this.tell((session) => session.watch(number, sql, params));
    }
    for (const [number, { stream, options }] of this.holds) {
      this.tell((session) => session.subscribe(number, stream, options));
    }
    if (this.connector) this.tell((session) => session.connect());
    for (const call of this.pending) call.askAgain(session);
  }

  private readonly window: EngineWindow = {
    queryResult: (number, result) => this.queries.get(number)?.handler.onResult(result),
    queryFailed: (number, error) => {
      this.noteFailure(error);
      this.queries.get(number)?.handler.onError?.(error);
    },
    statusChanged: (status) => {
      this.noteFailure(status.dataFlowStatus.downloadError);
      // Until the new core connects or reports a download error, listeners go on seeing connected
      // as true. When isMovingLine is false, so is line, and spreading it changes nothing.
      if (status.connected || status.dataFlowStatus.downloadError) this.isMovingLine = false;
      const line = this.isMovingLine && { connected: true, connecting: false };
      this.currentStatus = { ...status, ...line };
      for (const listener of this.listeners) listener.statusChanged?.(this.currentStatus);
    },
    fetchCredentials: async () => this.connected().fetchCredentials(),
    uploadData: async () => this.connected().uploadData(this),
    databaseCleared: (lost) => {
      if (lost) for (const listener of this.listeners) listener.fileBroken?.(lost);
      this.end();
    },
  };

  private connected(): SyncConnector {
    if (!this.connector) throw new Error("This window is not connected");
    return this.connector;
  }

  /** Asks the present core, and the next one when it goes before it has answered. */
  private ask<Answer>(question: (session: EngineSession) => Promise<Answer>): Promise<Answer> {
    if (this.isClosed) return Promise.reject(closedError());
    return new Promise((resolve, reject) => {
      const askAgain = (session: EngineSession) => {
        // Only the present session may answer, and only once. A late answer of an old core fails
        // the first test and leaves the call in pending for the next; after end() the session is
        // null, so no answer counts.
        const isAnswered = () => session === this.session && this.pending.delete(call);
        question(session).then(
          (answer) => isAnswered() && resolve(answer),
          (error) => {
            this.noteFailure(error);
            if (isAnswered()) reject(error);
          },
        );
      };
      const call: PendingCall = { askAgain, reject };
      this.pending.add(call);
      // Without a session the call waits in pending: openSession() asks it, and a failed opening
      // rejects it, hence the empty catch.
      if (this.session) askAgain(this.session);
      else this.open().catch(() => {});
    });
  }

  /** Tells the present core what the next one learns anyway. */
  private tell(what: (session: EngineSession) => Promise<void>) {
    if (this.session) what(this.session).catch(() => {});
  }

  private noteFailure(error: Error | null) {
    if (!error || !isBrokenFile(error)) return;
    for (const listener of this.listeners) listener.fileBroken?.(error);
  }

  private writeCall(): WriteCall {
    const id = ++this.lastNumber;
    this.unansweredWrites.add(id);
    // With writes 4 and 6 open and 9 new, oldest is 4 and answered is 3: results up to 3 will not
    // be asked for again, so the core may delete them.
    const [oldest = id] = this.unansweredWrites;
    return { id, answered: oldest - 1 };
  }

  private startWatch(query: LiveQuery, known?: readonly SqlRow[]): Stop {
    const number = ++this.lastNumber;
    this.queries.set(number, query);
    const { sql, params } = query;
    const mark = known && this.readMarks.get(known);
    const readAt = mark?.session === this.session ? mark?.readAt : undefined;
    // Without a session the query stays in the map, and openSession() starts it.
    if (this.session) this.tell((session) => session.watch(number, sql, params, readAt));
    else this.open().catch((error) => query.handler.onError?.(error));
    return () => {
      if (this.queries.delete(number)) this.tell((session) => session.unwatch(number));
    };
  }

  private async *results(sql: string, params: readonly SqlValue[]): AsyncGenerator<QueryResult> {
    const news: (QueryResult | Error)[] = [];
    // Does something only while the loop waits. No await lies between the empty shift() and the
    // new promise, so no result can arrive unheard in between.
    let wake = () => {};
    const take = (result: QueryResult | Error) => {
      news.push(result);
      wake();
    };
    const handler = { onResult: take, onError: take };
    const stop = this.startWatch({ sql, params, handler, onEnd: () => wake() });
    try {
      while (!this.isClosed) {
        const result = news.shift();
        if (result instanceof Error) throw result;
        if (result) yield result;
        else {
          await new Promise<void>((resolve) => {
            wake = resolve;
          });
        }
      }
    } finally {
      stop();
    }
  }

  /**
   * Ends this side without asking the core. onEnd wakes the iterators of results(), which would
   * otherwise wait for ever; handlers given to watch() hear nothing.
   */
  private end() {
    this.isClosed = true;
    this.session = null;
    this.connector = null;
    for (const { reject } of this.pending) reject(closedError());
    this.pending.clear();
    for (const { onEnd } of this.queries.values()) onEnd?.();
    this.queries.clear();
    this.holds.clear();
  }
}

/** Whoever uses the database recognises these words. */
const closedError = () => new Error("The database has already been closed");
