/*
 * Runs the SQL writer against a recorder instead of a database and compares the statements it
 * hands on. Each recorded statement holds the SQL text first and its parameters after it. The
 * clock is frozen at `now`, so a stamped time can be compared exactly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SqlValue } from "../../../sync/engine.ts";
import { SYNC_SCHEMA } from "../../../sync/schema.ts";
import { createSqlWriter } from "./sql-writer.ts";

const id = "0b54c0c1-6a3c-4f0c-9a55-3d6c1a9f2e10";
const now = 1_700_000_000_000;

beforeEach(() => void vi.useFakeTimers({ now }));
afterEach(() => void vi.useRealTimers());

function recorder() {
  const statements: [string, ...SqlValue[]][] = [];
  const writer = createSqlWriter(async (sql, params = []) => {
    statements.push([sql, ...params]);
    return { rows: [], rowsAffected: 1, changes: 1 };
  });
  return { statements, writer };
}

test("knows of every table of the schema which times it keeps", async () => {
  // The writer's lists of tables without times are kept by hand, so this walks the whole schema: a
  // table whose columns disagree with those lists fails here.
  for (const [table, { columns }] of Object.entries(SYNC_SCHEMA)) {
    const { statements, writer } = recorder();
    await writer.dbInsert(table, { id });
    const kept = ["created_at", "updated_at"].filter((column) => column in columns);
    // The pattern finds `created_at` and `updated_at` in the SQL text, in the order in which they
    // are stamped. The second argument of `expect` names the table that failed.
    expect(statements[0]?.[0].match(/\w+ated_at/g) ?? [], table).toEqual(kept);
  }
});

test("stamps the times that a table has, unless the caller gives them", async () => {
  const { statements, writer } = recorder();
  // The caller's 5 replaces the stamped time but keeps its place, as a spread over an existing key
  // does. So `created_at` still comes first in the expected columns.
  await writer.dbInsert("spaces", { id, name: "A", created_at: 5 });
  await writer.dbInsert("segments", { id, order: 1 });
  await writer.dbUpdate("spaces", { name: "B" }, "id = ?", [id]);
  await writer.dbSoftDelete("spaces", "id = ?", [id]);
  await writer.dbDelete("threads", "id = ?", [id]);
  expect(statements).toEqual([
    [
      'INSERT INTO "spaces" ("created_at", "updated_at", "id", "name") VALUES (?, ?, ?, ?)',
      5,
      now,
      id,
      "A",
    ],
    ['INSERT INTO "segments" ("created_at", "id", "order") VALUES (?, ?, ?)', now, id, 1],
    ['UPDATE "spaces" SET "updated_at" = ?, "name" = ? WHERE id = ?', now, "B", id],
    ['UPDATE "spaces" SET "updated_at" = ?, "deleted_at" = ? WHERE id = ?', now, now, id],
    ['DELETE FROM "threads" WHERE id = ?', id],
  ]);
});

test("runs nothing that the service could never accept", async () => {
  const { statements, writer } = recorder();
  await expect(writer.dbInsert("spaces", { id: "1" })).rejects.toThrow(
    '[db] Non-UUID id "1" for table "spaces"; would poison the upload queue',
  );
  await expect(writer.dbDelete("spaces", "1")).rejects.toThrow(
    '[db] Hard delete not allowed on "spaces"; use dbSoftDelete instead.',
  );
  // Both refusals come before the executor is called.
  expect(statements).toEqual([]);
});
