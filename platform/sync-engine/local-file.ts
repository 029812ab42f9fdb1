import type { QueryResult, SqlValue } from "#shared/sync/engine.ts";
import { QueueTriggers } from "./queue-triggers.ts";
import type { Sqlite } from "./sqlite.ts";
import { TableUses } from "./table-use.ts";
import type { Schema } from "./tables.ts";

export interface FileOwner {
  /** Learns what each transaction has changed. */
  committed(tables: ReadonlySet<string>): void;
  rolledBack(): void;
  /** Rows of the service could not be written; all since the last commit have to come again. */
  applyingFailed(error: Error): void;
}

/**
 * The open file and its transactions. There is one connection for all, so work waits for its turn while
 * a window has a transaction open, and then runs in the order in which it was asked for.
 */
export class LocalFile {
  private readonly uses: TableUses;
  private readonly triggers: QueueTriggers;
  /** What the open transaction has changed so far. */
  private changed = new Set<string>();
  private isClosed = false;
  /** A window has a transaction open. */
  private isHeld = false;
  /** Rows of the service are written into an open transaction that takes more of them. */
  private isApplying = false;
  private readonly waiting: (() => void)[] = [];

  constructor(
    private readonly sqlite: Sqlite,
    schema: Schema,
    private readonly owner: FileOwner,
  ) {
    this.uses = new TableUses(sqlite);
    this.triggers = new QueueTriggers(sqlite, schema);
  }

  close() {
    this.endApplying();
    this.isClosed = true;
    this.sqlite.close();
    for (const run of this.waiting.splice(0)) run();
  }

  /** Runs one statement within the turn that the caller has. */
  run(sql: string, params?: readonly SqlValue[]): QueryResult {
    if (!this.isApplying && this.triggers.ensure(this.uses.of(sql).writes)) this.uses.forget();
    const { writes } = this.uses.of(sql);
    const { rows, changes } = this.sqlite.run(sql, params);
    if (writes.has("sqlite_schema")) {
      this.uses.forget();
      this.changed.add("sqlite_schema");
      return { rows, rowsAffected: 0, changes: 0 };
    }
    if (writes.size === 0 || changes === 0) return { rows, rowsAffected: 0, changes: 0 };
    for (const table of writes) this.changed.add(table);
    return { rows, rowsAffected: changes, changes };
  }

  /** Whether the open transaction has changed anything so far. */
  get hasChanges(): boolean {
    return this.changed.size > 0;
  }

  reads(sql: string): ReadonlySet<string> {
    return this.uses.of(sql).reads;
  }

  writes(sql: string): boolean {
    this.checkOpen();
    return this.uses.of(sql).writes.size > 0;
  }

  /** Does `work`, which must only read, when no window has a transaction open. */
  read<Result>(work: () => Result): Promise<Result> {
    return this.turn(work);
  }

  /** Reads, or starts what writes, for nobody who waits; it is left out once the file is closed. */
  whenFree(work: () => void) {
    this.turn(work).catch((error) => {
      if (!this.isClosed) throw error;
    });
  }

  /** All that `work` writes takes effect together, or nothing of it when it throws. */
  write<Result>(work: () => Result): Promise<Result> {
    return this.turn(() => {
      this.endApplying();
      this.sqlite.run("BEGIN");
      try {
        const result = work();
        this.commit();
        return result;
      } catch (error) {
        this.rollback();
        throw error;
      }
    });
  }

  /** Keeps everybody else out until `release`; `mayStart` is asked when the turn has come. */
  hold(mayStart: () => void): Promise<void> {
    return this.turn(() => {
      mayStart();
      this.endApplying();
      this.sqlite.run("BEGIN");
      this.isHeld = true;
    });
  }

  /** Ends the transaction that `hold` began: `work` is the last that it does, none rolls it back. */
  release(work?: () => void) {
    try {
      if (work) {
        work();
        this.commit();
      } else {
        this.rollback();
      }
    } catch (error) {
      this.rollback();
      throw error;
    } finally {
      this.isHeld = false;
      while (!this.isHeld && this.waiting.length > 0) this.waiting.shift()?.();
    }
  }

  /**
   * Writes rows of the service. Many messages may share one transaction, which costs far less than one
   * for each; it ends with `endApplying`, and before anybody else writes.
   */
  apply(work: () => void) {
    this.whenFree(() =>
      this.tryApplying(() => {
        if (!this.isApplying) {
          this.sqlite.run("BEGIN");
          this.isApplying = true;
          this.sqlite.run("UPDATE sync_state SET applying = 1");
        }
        work();
      }),
    );
  }

  endApplying() {
    if (!this.isApplying) return;
    this.tryApplying(() => {
      this.sqlite.run("UPDATE sync_state SET applying = 0");
      // The triggers that fill the queue were there, but did nothing.
      this.changed.delete("upload_queue");
      this.commit();
      this.isApplying = false;
    });
  }

  private tryApplying(work: () => void) {
    try {
      work();
    } catch (error) {
      this.isApplying = false;
      this.rollback();
      this.owner.applyingFailed(error as Error);
    }
  }

  private turn<Result>(work: () => Result): Promise<Result> {
    return new Promise((resolve, reject) => {
      const run = () => {
        try {
          this.checkOpen();
          resolve(work());
        } catch (error) {
          reject(error);
        }
      };
      if (this.isHeld && !this.isClosed) this.waiting.push(run);
      else run();
    });
  }

  private checkOpen() {
    if (this.isClosed) throw new Error("The database has already been closed");
  }

  private commit() {
    if (this.changed.has("upload_queue")) {
      this.sqlite.run(
        "INSERT OR IGNORE INTO sync_transactions SELECT id FROM upload_queue ORDER BY id DESC LIMIT 1",
      );
    }
    this.sqlite.run("COMMIT");
    const { changed } = this;
    this.changed = new Set();
    // Whatever goes wrong there must not look as if the transaction had failed.
    if (changed.size > 0) queueMicrotask(() => this.isClosed || this.owner.committed(changed));
  }

  private rollback() {
    if (this.changed.has("sqlite_schema")) this.uses.forget();
    this.changed = new Set();
    this.triggers.forget();
    try {
      this.sqlite.run("ROLLBACK");
    } catch {
      // After some errors, a full disk for one, SQLite has rolled back by itself.
    }
    this.owner.rolledBack();
  }
}
