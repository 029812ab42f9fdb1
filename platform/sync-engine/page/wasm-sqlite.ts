/*
 * Runs SQL on a WebAssembly SQLite database by calling the library's exports with raw pointers.
 * `run` takes a compiled statement from a cache keyed by SQL text, binds the values, collects the
 * rows and then resets the statement, even after a failure, so that the same text can run again.
 * Texts and blobs cross as bytes copied into and out of the library's memory. A failing call
 * becomes an `Error` with the connection's current message, and the shared SQL functions are
 * registered before a statement can be compiled.
 */
import type { Database, Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { sqlFunctions } from "#shared/sync/sql-functions.ts";
import type { Sqlite, StatementResult } from "../sqlite.ts";

/** Functions of the compiled library as they are: numbers in, a number out, and no conversion. */
interface Library {
  sqlite3_bind_blob(statement: number, index: number, at: number, size: number, free: -1): number;
  sqlite3_bind_double(statement: number, index: number, value: number): number;
  sqlite3_bind_int64(statement: number, index: number, value: bigint): number;
  sqlite3_bind_null(statement: number, index: number): number;
  sqlite3_bind_text(statement: number, index: number, at: number, size: number, free: -1): number;
  sqlite3_changes(database: number): number;
  sqlite3_clear_bindings(statement: number): number;
  sqlite3_column_blob(statement: number, column: number): number;
  sqlite3_column_bytes(statement: number, column: number): number;
  sqlite3_column_double(statement: number, column: number): number;
  sqlite3_column_text(statement: number, column: number): number;
  sqlite3_column_type(statement: number, column: number): number;
  sqlite3_finalize(statement: number): number;
  sqlite3_reset(statement: number): number;
  sqlite3_result_text(context: number, at: number, size: number, free: -1): void;
  sqlite3_step(statement: number): number;
  sqlite3_stmt_status(statement: number, counter: number, reset: 0): number;
  sqlite3_total_changes(database: number): number;
  sqlite3_value_bytes(value: number): number;
  sqlite3_value_text(value: number): number;
  sqlite3_value_type(value: number): number;
}

/**
 * Lives in the library's memory until `forget` finalizes it; dropping this object alone frees
 * nothing there.
 */
interface Statement {
  pointer: number;
  columns: string[];
  /** How often SQLite has compiled it anew: each time its columns may have changed. */
  recompiled: number;
}

const row = 100;
const done = 101;
/**
 * Type codes of columns and of function arguments alike. NULL has no constant here and falls to
 * the `default` of `readValue`.
 */
const integerType = 1;
const floatType = 2;
const textType = 3;
const blobType = 4;

/** Has SQLite copy a value before the call returns. */
const transient = -1;

/** Enough for the live queries and writes of a busy window. */
const keptStatements = 300;

/** A database of the WebAssembly build; reads some four times as fast as the classes that come with it. */
export class WasmSqlite implements Sqlite {
  private readonly library: Library;
  private readonly database: number;
  /** By their text; the one used last stands at the end. */
  private readonly statements = new Map<string, Statement>();
  private readonly encoder = new TextEncoder();
  /**
   * With `ignoreBOM` a leading U+FEFF stays part of the text; by default the decoder would drop
   * it.
   */
  private readonly decoder = new TextDecoder("utf-8", { ignoreBOM: true });

  constructor(
    private readonly sqlite3: Sqlite3Static,
    private readonly connection: Database,
  ) {
    this.library = sqlite3.wasm.exports;
    this.database = connection.pointer as number;
    for (const [name, run] of Object.entries(sqlFunctions)) this.addFunction(name, run);
  }

  run(sql: string, params: readonly SqlValue[] = []): StatementResult {
    const { library, database } = this;
    const statement = this.prepared(sql);
    const { pointer } = statement;
    const changesBefore = library.sqlite3_total_changes(database);
    try {
      params.forEach((value, index) => {
        // SQLite counts parameters from 1. A value too many fails here as out of range, while a
        // placeholder without a value is NULL.
        this.check(this.bind(pointer, index + 1, value));
      });
      const rows: SqlRow[] = [];
      let code = library.sqlite3_step(pointer);
      // SQLite notices a changed schema in the first step, so the names are checked after it and
      // before a row is read. Otherwise `SELECT *` could put new values under old names.
      if (code === row) this.refreshColumns(statement);
      for (; code === row; code = library.sqlite3_step(pointer)) {
        rows.push(this.readRow(statement));
      }
      if (code !== done) this.check(code);
      // After a statement that changes no row, SQLite still tells of the one before.
      const hasChanged = library.sqlite3_total_changes(database) !== changesBefore;
      // The total includes what triggers changed, so it only tells whether anything happened; the
      // other count leaves their rows out.
      return { rows, changes: hasChanged ? library.sqlite3_changes(database) : 0 };
    } finally {
      // Ends the read, which would otherwise stay open. The code it returns only repeats a failure
      // of the last step, which is already being thrown.
      library.sqlite3_reset(pointer);
      // A reset keeps the bindings. Left in place, they would reach a later call that passes fewer
      // values, and hold large texts in memory.
      library.sqlite3_clear_bindings(pointer);
      // SQLite compiles a kept statement anew after a change of the schema, but not one to explain.
      if (sql.startsWith("EXPLAIN")) this.forget(sql, statement);
    }
  }

  /**
   * For scripts of several statements, past the cache and without rows. It stops at the first
   * failure; what ran before stays unless a surrounding transaction is rolled back.
   */
  exec(script: string): void {
    this.check(this.sqlite3.capi.sqlite3_exec(this.database, script, 0, 0, 0));
  }

  close(): void {
    // Statements go before their connection, which SQLite cannot release while one is left. A
    // `Map` allows deletion during its own iteration.
    for (const [sql, statement] of this.statements) this.forget(sql, statement);
    this.connection.close();
  }

  /** Of one text, and null for all else. By the classes of the build, each call takes several times as long. */
  private addFunction(name: string, run: (text: string) => string | null) {
    const { capi, wasm } = this.sqlite3;
    const { library } = this;
    const answer = (context: number, _count: number, values: number) => {
      const value = wasm.peekPtr(values) as number;
      // Returning without a result gives NULL in SQL, so 5 is not read as the text '5'.
      if (library.sqlite3_value_type(value) !== textType) return;
      // The text is asked for before its size, since a conversion to UTF-8 can change the size.
      const start = library.sqlite3_value_text(value);
      const bytes = wasm.heap8u().subarray(start, start + library.sqlite3_value_bytes(value));
      const result = run(this.decoder.decode(bytes));
      if (result === null) return;
      this.withText(result, (address, size) => {
        library.sqlite3_result_text(context, address, size, transient);
      });
    };
    // Deterministic functions may be used in indexes and called once for equal arguments, so each
    // of them must depend on its text alone.
    const flags = (capi.SQLITE_UTF8 | capi.SQLITE_DETERMINISTIC) as typeof capi.SQLITE_UTF8;
    // The signature says: no result; a pointer, an integer and a pointer as arguments.
    const called = wasm.installFunction("v(pip)", answer);
    this.check(capi.sqlite3_create_function(this.database, name, 1, flags, 0, called, 0, 0));
  }

  private prepared(sql: string): Statement {
    const statement = this.statements.get(sql) ?? this.prepare(sql);
    this.statements.delete(sql);
    this.statements.set(sql, statement);
    // A `Map` keeps the order of insertion, so putting an entry back makes it the newest. The
    // 301st text pushes out the least recently used one, never the statement about to be returned.
    if (this.statements.size > keptStatements) {
      this.forget(...(this.statements.entries().next().value as [string, Statement]));
    }
    return statement;
  }

  private forget(sql: string, { pointer }: Statement) {
    this.statements.delete(sql);
    this.library.sqlite3_finalize(pointer);
  }

  private prepare(sql: string): Statement {
    const { capi, wasm } = this.sqlite3;
    const stack = wasm.pstack.pointer;
    try {
      const result = wasm.pstack.allocPtr();
      const flags = capi.SQLITE_PREPARE_PERSISTENT;
      // Compiles the first statement only; text after it is ignored.
      this.check(capi.sqlite3_prepare_v3(this.database, sql, -1, flags, result, null));
      const pointer = wasm.peekPtr(result) as number;
      // An empty text or a lone comment compiles without an error, but to a null pointer.
      if (!pointer) throw new Error("not a statement");
      return { pointer, columns: this.columnNames(pointer), recompiled: 0 };
    } finally {
      wasm.pstack.restore(stack);
    }
  }

  private refreshColumns(statement: Statement) {
    const { SQLITE_STMTSTATUS_REPREPARE } = this.sqlite3.capi;
    const { pointer } = statement;
    const recompiled = this.library.sqlite3_stmt_status(pointer, SQLITE_STMTSTATUS_REPREPARE, 0);
    if (recompiled === statement.recompiled) return;
    statement.recompiled = recompiled;
    statement.columns = this.columnNames(pointer);
  }

  private columnNames(pointer: number): string[] {
    const { capi } = this.sqlite3;
    const length = capi.sqlite3_column_count(pointer);
    return Array.from({ length }, (_, column) => capi.sqlite3_column_name(pointer, column));
  }

  private bind(pointer: number, index: number, value: SqlValue | undefined): number {
    const { library } = this;
    if (value === null || value === undefined) return library.sqlite3_bind_null(pointer, index);
    if (typeof value === "number") {
      // The class matters in SQL: 5 / 2 is 2, but 5.0 / 2 is 2.5. Whole numbers beyond the safe
      // range, such as 2 ** 53, go in as reals.
      return Number.isSafeInteger(value)
        ? library.sqlite3_bind_int64(pointer, index, BigInt(value))
        : library.sqlite3_bind_double(pointer, index, value);
    }
    return typeof value === "string"
      ? this.bindText(pointer, index, value)
      : this.bindBlob(pointer, index, value);
  }

  private bindText(pointer: number, index: number, text: string): number {
    return this.withText(text, (address, size) =>
      this.library.sqlite3_bind_text(pointer, index, address, size, transient),
    );
  }

  /** In the memory of the library, for as long as `use` takes. */
  private withText<Result>(text: string, use: (address: number, size: number) => Result): Result {
    const { wasm } = this.sqlite3;
    // A UTF-16 unit takes at most three bytes in UTF-8, so the text always fits: "Grüße" has 5
    // units, reserves 15 bytes and fills 7.
    const mostBytes = text.length * 3;
    // The extra byte keeps the request above zero for an empty text, as SQLite binds a null
    // address as NULL and not as ''.
    const address = wasm.alloc(mostBytes + 1);
    try {
      // Taken after the allocation, which may grow the memory and detach earlier views.
      const room = wasm.heap8u().subarray(address, address + mostBytes);
      // Many times as fast as `encode`, and texts of hundreds of kilobytes come in here.
      const { written } = this.encoder.encodeInto(text, room);
      return use(address, written);
    } finally {
      wasm.dealloc(address);
    }
  }

  private bindBlob(pointer: number, index: number, bytes: Uint8Array): number {
    const { wasm } = this.sqlite3;
    const address = wasm.alloc(bytes.length + 1);
    try {
      wasm.heap8u().set(bytes, address);
      return this.library.sqlite3_bind_blob(pointer, index, address, bytes.length, transient);
    } finally {
      wasm.dealloc(address);
    }
  }

  private readRow({ pointer, columns }: Statement): SqlRow {
    const values: SqlRow = {};
    for (let column = 0; column < columns.length; column++) {
      // Columns of one name share a property and the last one wins: `SELECT 1 AS a, 2 AS a` gives
      // `{ a: 2 }`.
      values[columns[column] as string] = this.readValue(pointer, column);
    }
    return values;
  }

  private readValue(pointer: number, column: number): SqlValue {
    const { library } = this;
    switch (library.sqlite3_column_type(pointer, column)) {
      case integerType:
      case floatType:
        // Exact for every integer that `bind` stores as one, since those are within the safe
        // range.
        return library.sqlite3_column_double(pointer, column);
      case textType: {
        const start = library.sqlite3_column_text(pointer, column);
        const bytes = this.bytesAt(start, pointer, column);
        // An empty text is an answer too, which `||` would pass on to the decoder.
        return readShortText(bytes) ?? this.decoder.decode(bytes);
      }
      case blobType: {
        const start = library.sqlite3_column_blob(pointer, column);
        // Copied, because the next step or reset may overwrite the library's bytes.
        return this.bytesAt(start, pointer, column).slice();
      }
      default:
        return null;
    }
  }

  private bytesAt(start: number, pointer: number, column: number): Uint8Array {
    const size = this.library.sqlite3_column_bytes(pointer, column);
    return this.sqlite3.wasm.heap8u().subarray(start, start + size);
  }

  private check(code: number) {
    // The message belongs to the connection's latest call, so a code must be checked before
    // another call is made.
    if (code) throw new Error(this.sqlite3.capi.sqlite3_errmsg(this.database));
  }
}

/** A call of the decoder takes longer than to read an id or a name, of which a result has thousands. */
function readShortText(bytes: Uint8Array): string | null {
  if (bytes.length > 64) return null;
  const codes: number[] = [];
  for (let index = 0; index < bytes.length; index++) {
    const code = bytes[index] as number;
    // Below 128 a UTF-8 byte is its own character code; one higher byte leaves the whole text to
    // the decoder.
    if (code > 127) return null;
    codes.push(code);
  }
  return String.fromCharCode(...codes);
}
