import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { Database } from "./database.ts";

test("a file keeps its identity when it is opened again", () => {
  const folder = mkdtempSync(join(tmpdir(), "database-"));
  const identities = ["a.db", "a.db", "b.db"].map((name) => {
    const database = new Database(join(folder, name));
    const rows = database.all("SELECT id FROM database_identity");
    database.close();
    return rows.map(({ id }) => id).join();
  });
  rmSync(folder, { recursive: true });
  expect(identities[1]).toBe(identities[0]);
  expect(identities[2]).not.toBe(identities[0]);
});

test("a table of the synced schema gains its new columns and keeps its rows", () => {
  const folder = mkdtempSync(join(tmpdir(), "database-"));
  const open = () => new Database(join(folder, "a.db"));
  const old = open();
  old.exec("ALTER TABLE bookmarks DROP COLUMN title; INSERT INTO bookmarks (id) VALUES ('b')");
  old.close();
  const upgraded = open();
  expect(upgraded.all("SELECT id, title FROM bookmarks")).toEqual([{ id: "b", title: null }]);
  upgraded.close();
  rmSync(folder, { recursive: true });
});

test("a transaction that fails leaves nothing behind", () => {
  const database = new Database(":memory:");
  database.exec("CREATE TABLE notes (text)");
  const write = (text: string) => database.run("INSERT INTO notes VALUES (?)", [text]);
  const failing = () => {
    write("lost");
    throw new Error("refused");
  };
  expect(() => database.transaction(failing)).toThrow("refused");
  database.transaction(() => write("kept"));
  expect(database.all("SELECT text FROM notes")).toEqual([{ text: "kept" }]);
  database.close();
});
