/*
 * Checks which rows are refused before they reach the database, and when an upsert inserts. The
 * database is a set of mocks, so the tests decide what an update or a read finds. The last test
 * covers ids reserved for a scope and the key made from it.
 */
import { expect, test, vi } from "vitest";
import { PendingIdReservations, scopeUpsertKey } from "../../../sync/scope-key.ts";
import { testRuntime } from "../../testing.ts";
import { insertSyncedRow, upsertSyncedRow } from "./synced-rows.ts";

/**
 * Has every field that an insert of a bookmark needs, so that a test can spoil just one.
 */
const bookmark = {
  user_id: "u",
  space_id: "s",
  kind: "item",
  title: "T",
  position: 0,
  date_added: 1,
};

// An empty title counts as lacking, and a table without a specification is refused by name.
test.each([
  ["bookmarks", { ...bookmark, title: "" }, "bookmarks insert is missing required fields: title"],
  ["settings", {}, "settings insert is missing required fields: user_id"],
  ["secrets", {}, "Unknown synced table: secrets"],
])("refuses a row of %s that the service would refuse", async (table, row, message) => {
  await expect(insertSyncedRow(testRuntime(), table, row)).rejects.toThrow(message);
});

test("creates a row only when there is none", async () => {
  const insert = vi.fn(async () => ({ rows: [], rowsAffected: 1, changes: 1 }));
  // No row affected, so `upsertSyncedRow` goes on to read. It finds "b1" the first time and
  // inserts nothing; the second time the read is empty and the insert follows, with the insert
  // fields.
  const update = vi.fn(async () => ({ rows: [], rowsAffected: 0, changes: 0 }));
  const getAll = vi.fn(async () => [{ id: "b1" }]);
  const runtime = testRuntime({ db: { insert, update, getAll } });
  await upsertSyncedRow(runtime, "bookmarks", "b1", { title: "T" }, bookmark);
  expect(insert).not.toHaveBeenCalled();
  getAll.mockResolvedValueOnce([]);
  await upsertSyncedRow(runtime, "bookmarks", "b1", { title: "T" }, bookmark);
  expect(insert).toHaveBeenCalledWith("bookmarks", { id: "b1", ...bookmark });
});

test("keeps one id for each scope until its row is back", () => {
  const reservations = new PendingIdReservations();
  const scope = { space_id: "s", counter_type: "runs" };
  expect(reservations.reserve("ai_limits", scope, "first")).toBe("first");
  // The second proposal is ignored while the first is reserved.
  expect(reservations.reserve("ai_limits", scope, "second")).toBe("first");
  reservations.clear("ai_limits", scope);
  expect(reservations.get("ai_limits", scope)).toBeNull();
  // Values go into the key with their type: "s" keeps its quotes, the number 1 has none.
  expect(scopeUpsertKey("ai_limits", { ...scope, counter_type: 1 })).toBe('ai_limits:"s"|1');
  expect(() => scopeUpsertKey("threads", scope)).toThrow("threads is not scope-upsert");
});
