/*
 * Exercises the SQLite adapter against the real WebAssembly build through `run` and `exec` alone,
 * so the tests hold what a caller can rely on: values, change counts, error texts and kept
 * statements. The library is loaded once for the whole module, while each test gets an empty
 * database in memory.
 */
import initSqlite from "@sqlite.org/sqlite-wasm";
import { beforeEach, expect, test } from "vitest";
import type { SqlValue } from "#shared/sync/engine.ts";
import { WasmSqlite } from "./wasm-sqlite.ts";

const sqlite3 = await initSqlite();
let sqlite: WasmSqlite;

beforeEach(() => {
  sqlite = new WasmSqlite(sqlite3, new sqlite3.oo1.DB(":memory:"));
  // Vitest runs a function returned from `beforeEach` after the test, which frees the statements
  // and the connection.
  return () => sqlite.close();
});

test("gives every value back as it was given", () => {
  // The keys are the names that SQLite's `typeof` gives, so a number bound in the wrong class
  // fails even when it reads back equal.
  const values: Record<string, SqlValue[]> = {
    null: [null],
    integer: [0, -1, 1_790_000_000_000, Number.MAX_SAFE_INTEGER],
    real: [0.5, -1e300],
    text: ["", "Grüße 👋", "\uFEFFmark", "nul\0inside", "long ".repeat(100_000)],
    blob: [new Uint8Array(), new Uint8Array([0, 255, 7])],
  };
  for (const [type, given] of Object.entries(values)) {
    for (const value of given) {
      const { rows } = sqlite.run("SELECT ? AS value, typeof(?1) AS type", [value]);
      expect(rows).toEqual([{ value, type }]);
    }
  }
});

test("calls the functions that statements share", () => {
  const folded = "SELECT fold_letters(?) AS folded";
  for (const [given, expected] of [
    ["Grüße 👋", "grusse 👋"],
    ["", ""],
    [5, null],
    [null, null],
  ]) {
    expect(sqlite.run(folded, [given as SqlValue]).rows).toEqual([{ folded: expected }]);
  }
});

test("counts the rows that a statement itself has changed", () => {
  sqlite.exec(`
    CREATE TABLE items (id INTEGER PRIMARY KEY, name);
    CREATE TABLE log (name);
    CREATE TRIGGER logged AFTER INSERT ON items BEGIN INSERT INTO log VALUES (1), (2), (3); END;
  `);
  const changes = [
    "INSERT INTO items (name) VALUES ('a'), ('b')",
    "CREATE TABLE others (id)",
    "SELECT * FROM items",
    "UPDATE items SET name = 'c' WHERE id = 2",
    "DELETE FROM items WHERE id = 7",
  ].map((sql) => sqlite.run(sql).changes);
  // The insert counts its 2 items and not the 6 log rows of the trigger; the CREATE and the SELECT
  // after it do not repeat that 2.
  expect(changes).toEqual([2, 0, 0, 1, 0]);
});

test("fails with SQLite's own text, and goes on", () => {
  sqlite.run("CREATE TABLE items (id PRIMARY KEY)");
  const insert = () => sqlite.run("INSERT INTO items VALUES (?)", [1]);
  insert();
  expect(insert).toThrow(/^UNIQUE constraint failed: items.id$/);
  expect(() => sqlite.run("SELECT missing")).toThrow(/^no such column: missing$/);
  expect(() => sqlite.run("SELECT ?", [1, 2])).toThrow(/^column index out of range$/);
  expect(sqlite.run("SELECT id FROM items").rows).toEqual([{ id: 1 }]);
});

test("a kept statement sees its table as it is now", () => {
  const read = () => sqlite.run("SELECT * FROM items").rows;
  const written = () => {
    const program = sqlite.run("EXPLAIN INSERT INTO items VALUES (2, 'b')").rows;
    return program.filter(({ opcode }) => opcode === "OpenWrite").length;
  };
  sqlite.exec("CREATE TABLE items (id); INSERT INTO items VALUES (1)");
  expect(read()).toEqual([{ id: 1 }]);
  sqlite.exec("ALTER TABLE items RENAME COLUMN id TO number; ALTER TABLE items ADD COLUMN name");
  expect(read()).toEqual([{ number: 1, name: null }]);

  expect(written()).toBe(1);
  sqlite.exec("CREATE TABLE log (id)");
  sqlite.exec("CREATE TRIGGER t AFTER INSERT ON items BEGIN INSERT INTO log VALUES (1); END");
  // The insert now opens `log` for writing besides `items`. An EXPLAIN kept from the first call
  // would still show 1.
  expect(written()).toBe(2);
});
