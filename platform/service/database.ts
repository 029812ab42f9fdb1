import { dirname } from "node:path";
import sqlite from "node-sqlite3-wasm";
import { contentHash } from "#shared/device/content-hash.ts";
import type { SqlValue } from "#shared/sync/engine.ts";
import { sqlFunctions } from "#shared/sync/sql-functions.ts";
import { withDiskCode } from "./full-disk.ts";
import { schemaSteps } from "./schema.ts";
import { upgradeSyncedTables } from "./sync/synced-tables.ts";

export type Statement = ReturnType<sqlite.Database["prepare"]>;

/** The service's database, with its tables in place. */
export class Database extends sqlite.Database {
  /** Another data folder has another one, also after it was deleted and made anew. */
  readonly identity: string;
  private readonly statements: Statement[] = [];
  private readonly commitListeners = new Set<() => void>();
  private readonly rollbackListeners = new Set<() => void>();

  constructor(private readonly path: string) {
    super(path);
    // The library has no shared memory, and without it a write-ahead log needs the lock for good.
    // One process owns the file anyway, and each write is several times as fast.
    this.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL;");
    // 64 MB: with the usual 2, a long transaction writes and reads the same pages again and again.
    this.exec("PRAGMA cache_size = -65536");
    this.exec("PRAGMA foreign_keys = ON");
    this.function("content_hash", (content) => contentHash(content as Uint8Array | null));
    for (const [name, run] of Object.entries(sqlFunctions)) {
      this.function(name, (value) => run(value as SqlValue), { deterministic: true });
    }
    // One transaction waits for the disk once.
    this.transaction(() => {
      this.upgradeSchema();
      upgradeSyncedTables(this);
    });
    this.identity = this.all("SELECT id FROM database_identity")[0]?.id as string;
  }

  override run(...args: Parameters<sqlite.Database["run"]>) {
    try {
      return super.run(...args);
    } catch (error) {
      throw withDiskCode(error, dirname(this.path));
    }
  }

  override close(): void {
    // With a statement left, SQLite would keep the file open and locked.
    for (const statement of this.statements.splice(0)) statement.finalize();
    super.close();
  }

  /**
   * A statement for many uses, ready as long as the database is open. Take rows by its `all`: after `get`
   * it would hold on to what it reads.
   */
  statement(sql: string): Statement {
    const statement = this.prepare(sql);
    this.statements.push(statement);
    return statement;
  }

  /**
   * All that `work` writes takes effect together, or nothing of it when it throws. It must not be
   * asynchronous: while it waited, other requests would write into the same transaction. Inside
   * another transaction it is a part of that one.
   */
  transaction<Result>(work: () => Result): Result {
    if (this.inTransaction) return work();
    this.exec("BEGIN");
    let result: Result;
    try {
      result = work();
      this.exec("COMMIT");
    } catch (error) {
      // After some errors, a full disk for one, SQLite has rolled back by itself.
      if (this.inTransaction) this.exec("ROLLBACK");
      for (const listener of this.rollbackListeners) listener();
      throw withDiskCode(error, dirname(this.path));
    }
    for (const listener of this.commitListeners) listener();
    return result;
  }

  /** For whoever tells others what the database holds. */
  onCommit(listener: () => void): void {
    this.commitListeners.add(listener);
  }

  /** For whoever remembers what the database holds: some of it may never have been. */
  onRollback(listener: () => void): void {
    this.rollbackListeners.add(listener);
  }

  /**
   * A transaction for what can be made anew from the rest. It does not wait for the disk: when the
   * machine loses its power, the last ones may never have been.
   */
  derivedTransaction<Result>(work: () => Result): Result {
    if (this.inTransaction) return work();
    this.exec("PRAGMA synchronous = NORMAL");
    try {
      return this.transaction(work);
    } finally {
      this.exec("PRAGMA synchronous = FULL");
    }
  }

  private upgradeSchema() {
    this.exec("CREATE TABLE IF NOT EXISTS schema_steps (name TEXT PRIMARY KEY) STRICT");
    const taken = new Set(this.all("SELECT name FROM schema_steps").map(({ name }) => name));
    for (const [name, step] of Object.entries(schemaSteps)) {
      if (taken.has(name)) continue;
      this.exec(step);
      this.run("INSERT INTO schema_steps VALUES (?)", [name]);
    }
  }
}
