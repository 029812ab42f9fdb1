import sqlite from "node-sqlite3-wasm";

/**
 * The steps that lead from an empty file to today's tables. Files remember how many they have
 * taken, so a step that is in use never changes: new ones follow at the end.
 */
const schemaSteps = [
  // The id tells clients whether a position they hold was reached in this very database.
  `CREATE TABLE database_identity (id TEXT NOT NULL) STRICT;
   INSERT INTO database_identity VALUES (lower(hex(randomblob(16))));`,
];

/** The service's database, with its tables in place. */
export class Database extends sqlite.Database {
  constructor(file: string) {
    super(file);
    // The library has no shared memory, and without it a write-ahead log needs the lock for good.
    // One process owns the file anyway, and each write is several times as fast.
    this.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL;");
    this.upgradeSchema();
  }

  /**
   * All that `work` writes takes effect together, or nothing of it when it throws. It must not be
   * asynchronous: while it waited, other requests would write into the same transaction.
   */
  transaction<Result>(work: () => Result): Result {
    this.exec("BEGIN");
    try {
      const result = work();
      this.exec("COMMIT");
      return result;
    } catch (error) {
      // After some errors, a full disk for one, SQLite has rolled back by itself.
      if (this.inTransaction) this.exec("ROLLBACK");
      throw error;
    }
  }

  private upgradeSchema() {
    const stepsTaken = Number(this.get("PRAGMA user_version")?.user_version);
    for (const [index, step] of schemaSteps.entries()) {
      if (index < stepsTaken) continue;
      this.transaction(() => this.exec(`${step} PRAGMA user_version = ${index + 1};`));
    }
  }
}
