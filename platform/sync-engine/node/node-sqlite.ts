import sqlite, { type Statement } from "node-sqlite3-wasm";
import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { sqlFunctions } from "#shared/sync/sql-functions.ts";
import type { Sqlite, StatementResult } from "../sqlite.ts";

/** A database file, or one in memory, read by the build of SQLite for Node.js. */
export class NodeSqlite implements Sqlite {
  private static readonly statementLimit = 500;

  private readonly database: InstanceType<typeof sqlite.Database>;
  private readonly statements = new Map<string, Statement>();

  constructor(file: string) {
    this.database = new sqlite.Database(file);
    // The library has no shared memory, and without it a write-ahead log needs the lock for good.
    this.database.exec(`
      PRAGMA locking_mode = EXCLUSIVE;
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = OFF;`);
    for (const [name, run] of Object.entries(sqlFunctions)) {
      this.database.function(name, (value) => run(value as SqlValue), { deterministic: true });
    }
  }

  run(sql: string, params: readonly SqlValue[] = []): StatementResult {
    // An EXPLAIN counts as running until it is finalized, and then nothing can be committed.
    if (sql.startsWith("EXPLAIN")) return { rows: this.database.all(sql) as SqlRow[], changes: 0 };
    const statement = this.prepare(sql);
    let rows: SqlRow[];
    try {
      rows = statement.all([...params]) as SqlRow[];
    } catch (error) {
      this.discard(sql, statement);
      throw error;
    }
    const [count] = this.prepare("SELECT changes() AS changes").all();
    // Prepared statements remember the columns of a table as they were.
    if (/^\s*(CREATE|ALTER|DROP)\b/i.test(sql)) this.forgetStatements();
    return { rows, changes: count?.changes as number };
  }

  exec(script: string) {
    this.forgetStatements();
    this.database.exec(script);
  }

  close() {
    this.forgetStatements();
    this.database.close();
  }

  private prepare(sql: string): Statement {
    const known = this.statements.get(sql);
    if (known) return known;
    if (this.statements.size >= NodeSqlite.statementLimit) this.forgetStatements();
    const statement = this.database.prepare(sql);
    this.statements.set(sql, statement);
    return statement;
  }

  /** A statement that has failed keeps its error: it neither runs again nor ends without it. */
  private discard(sql: string, statement: Statement) {
    this.statements.delete(sql);
    try {
      statement.finalize();
    } catch {
      // The error that the caller gets anyway.
    }
  }

  private forgetStatements() {
    for (const statement of this.statements.values()) statement.finalize();
    this.statements.clear();
  }
}
