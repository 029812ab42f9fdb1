/*
 * Prepares one table twice in an in-memory database, with a changed definition the second time,
 * and compares the index entries that SQLite lists before and after.
 */
import { expect, onTestFinished, test } from "vitest";
import type { TableDefinition } from "#shared/sync/schema/table.ts";
import { NodeSqlite } from "./node/node-sqlite.ts";
import { prepareTables } from "./tables.ts";

const notes = (
  columns: TableDefinition["columns"],
  indexes: TableDefinition["indexes"],
  indexConditions?: TableDefinition["indexConditions"],
) => ({ notes: { columns, indexes, indexConditions, localOnly: false } });

test("an update makes only those indexes of a full table anew that have changed", () => {
  const sqlite = new NodeSqlite(":memory:");
  onTestFinished(() => sqlite.close());
  // Keyed by the name without its prefix, so sync_notes_by_title becomes by_title. The rowid gives
  // away an index that was made anew with the same text: since gone is made first, remaking all
  // would shift the others.
  const indexes = () => {
    const sql = "SELECT name, sql, rowid FROM sqlite_schema WHERE type = 'index' AND name GLOB ?";
    const { rows } = sqlite.run(sql, ["sync_notes_*"]);
    return new Map(rows.map(({ name, ...made }) => [String(name).slice(11), made]));
  };
  const columns = { title: "text", place: "integer" } as const;
  const kept = { by_title: ["title"], "in part": ["place"] };
  const conditions = { "in part": "title IS NULL" };
  prepareTables(
    sqlite,
    notes(columns, { gone: ["title"], changed: ["title"], ...kept }, conditions),
  );
  const before = indexes();

  // Leaves out gone, moves changed to another column, and indexes a column that must be added
  // first.
  const wanted = { changed: ["place"], ...kept, added: ["colour"] };
  prepareTables(sqlite, notes({ ...columns, colour: "text" }, wanted, conditions));
  const after = indexes();
  expect([...after.keys()].sort()).toEqual(Object.keys(wanted).sort());
  for (const name of Object.keys(kept)) expect(after.get(name)).toEqual(before.get(name));
  expect(after.get("changed")?.sql).toContain('("place")');
});
