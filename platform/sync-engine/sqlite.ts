import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";

/** An open database file, whichever build of SQLite reads it. Only the core uses it, and never two at once. */
export interface Sqlite {
  /**
   * Runs one statement to its end. It throws an error whose message is SQLite's own text. An
   * implementation keeps the statements it has prepared, since the core runs the same few again and
   * again, and resets each after its run: a finished EXPLAIN would keep the next COMMIT from working.
   */
  run(sql: string, params?: readonly SqlValue[]): StatementResult;
  /** Runs a script of several statements without values. */
  exec(script: string): void;
  close(): void;
}

export interface StatementResult {
  rows: SqlRow[];
  /** What `sqlite3_changes` says after an INSERT, UPDATE or DELETE; 0 after any other statement. */
  changes: number;
}
