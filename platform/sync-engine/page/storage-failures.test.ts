import initSqlite, { type Sqlite3Static } from "@sqlite.org/sqlite-wasm";
import { beforeEach, expect, test, vi } from "vitest";
import { CheckedFile } from "./checked-file.ts";
import { GatheredWrites, type SyncFile } from "./gathered-writes.ts";
import { installTestFiles } from "./test-files.ts";
import { WasmSqlite } from "./wasm-sqlite.ts";

const sqlite3 = await initSqlite();

type Failure = "code" | "error" | "part";

/** Fails once, at the call with the given number, in one of the ways in which browsers do. */
class Faults {
  calls = 0;
  constructor(
    readonly failure?: Failure,
    readonly at?: number,
  ) {}

  meet(): Failure | undefined {
    return this.calls++ === this.at ? this.failure : undefined;
  }
}

/** In a private window, Chromium answers the number of an error as if it were a length. */
const noSpace = 2 ** 32 - 8;

class FailingFile implements SyncFile {
  content = Buffer.alloc(0);
  faults = new Faults();

  read(into: Uint8Array, { at }: { at: number }) {
    return this.act(into.length, (length) => {
      const found = this.content.subarray(at, at + length);
      into.set(found);
      return found.length;
    });
  }
  write(from: Uint8Array, { at }: { at: number }) {
    return this.act(from.length, (length) => {
      if (at + length > this.content.length) this.resize(at + length);
      this.content.set(from.subarray(0, length), at);
      return length;
    });
  }
  truncate(size: number) {
    const failure = this.faults.meet();
    if (failure === "error") throw new Error("InvalidStateError");
    if (!failure) this.resize(size);
  }
  flush() {
    if (this.faults.meet() === "error") throw new Error("InvalidStateError");
  }
  getSize() {
    return this.content.length;
  }
  close() {}

  private act(length: number, act: (length: number) => number): number {
    const failure = this.faults.meet();
    if (failure === "error") throw new Error("InvalidStateError");
    const done = act(failure ? length >> 1 : length);
    return failure === "code" ? noSpace : done;
  }
  private resize(size: number) {
    this.content = Buffer.concat([this.content, Buffer.alloc(size)], size);
  }
}

const gone = vi.fn();
beforeEach(() => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  return () => warn.mockRestore();
});
const files = new Map<string, FailingFile>();
installTestFiles(sqlite3, "failing", {
  open(path) {
    const file = files.get(path) ?? new FailingFile();
    files.set(path, file);
    return new GatheredWrites(new CheckedFile(file, gone));
  },
  has: (path) => files.has(path),
  delete: (path) => files.delete(path),
});

test("a failure of the storage undoes one transaction at most, and the database goes on", () => {
  const { calls } = work(new Faults());
  expect(calls).toBeGreaterThan(30);
  for (const failure of ["code", "error", "part"] as const) {
    for (let at = 0; at < calls; at++) work(new Faults(failure, at));
  }
  expect(gone).not.toHaveBeenCalled();
});

/** Writes, reads and empties the log, and compares with what was committed, also as the next host finds it. */
function work(faults: Faults): Faults {
  files.clear();
  const committed = new Map<number, number>();
  let sqlite = open();
  sqlite.exec("CREATE TABLE items (id INTEGER PRIMARY KEY, size, text)");
  for (const file of files.values()) file.faults = faults;

  const attempt = (act: () => void) => {
    try {
      act();
      return true;
    } catch (error) {
      expect(String(error), `${faults.failure} at ${faults.at}`).toMatch("disk I/O error");
      return false;
    }
  };
  const compare = () => {
    const where = `${faults.failure} at ${faults.at}`;
    expect(sqlite.run("PRAGMA integrity_check").rows, where).toEqual([{ integrity_check: "ok" }]);
    const { rows } = sqlite.run("SELECT id, size FROM items WHERE length(text) = size ");
    expect(new Map(rows.map(({ id, size }) => [id, size])), where).toEqual(committed);
  };
  for (let round = 0; round < 5; round++) {
    const sizes = [1, 2, 3].map((part) => [(round * 5 + part) % 17, 2000 * part + round] as const);
    const isCommitted = attempt(() => {
      sqlite.run("BEGIN");
      for (const [id, size] of sizes) {
        const text = "x".repeat(size);
        sqlite.run("INSERT OR REPLACE INTO items VALUES (?, ?, ?)", [id, size, text]);
      }
      sqlite.run("COMMIT");
    });
    if (isCommitted) for (const [id, size] of sizes) committed.set(id, size);
    else if (!sqlite3.capi.sqlite3_get_autocommit(connection)) sqlite.run("ROLLBACK");
    if (round % 2 === 1) attempt(() => sqlite.run("PRAGMA wal_checkpoint(TRUNCATE)"));
    const { calls } = faults;
    try {
      compare();
    } catch (error) {
      // The check of a page that can't be read says so, and doesn't fail.
      if (faults.at === undefined || faults.at < calls || faults.at >= faults.calls) throw error;
      compare();
    }
  }
  for (const file of files.values()) file.faults = new Faults();
  // On the disk, SQLite undoes a failed commit with the next one.
  sqlite.run("INSERT OR REPLACE INTO items VALUES (1, 1, 'x')");
  committed.set(1, 1);
  sqlite = open();
  compare();
  return faults;
}

let connection: InstanceType<Sqlite3Static["oo1"]["DB"]>;

function open(): WasmSqlite {
  connection = new sqlite3.oo1.DB("/database", "c", "failing");
  const sqlite = new WasmSqlite(sqlite3, connection);
  sqlite.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA cache_size = 10");
  return sqlite;
}
