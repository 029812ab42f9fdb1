/*
 * Runs the pool searches against an SQLite database in memory that has the tables of the sync
 * schema. The rows are added once, when the module loads, and some must stay out of the results:
 * those of other spaces and users, deleted ones and child threads. The tests share these rows, and
 * the last one adds a space of its own so as not to disturb them.
 */
import { afterAll, expect, onTestFinished, test } from "vitest";
import { NodeSqlite } from "#platform/sync-engine/node/node-sqlite.ts";
import { prepareTables } from "#platform/sync-engine/tables.ts";
import { activateLocale } from "../../../locale/catalogs.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { SYNC_SCHEMA, type TableName } from "../../../sync/schema.ts";
import { type PoolSearch, runSearchPools } from "./search-pools.ts";

const sqlite = new NodeSqlite(":memory:");
prepareTables(sqlite, SYNC_SCHEMA);
afterAll(() => sqlite.close());

/** Later rows are newer. */
function add(table: TableName, common: SqlRow, ...rows: SqlRow[]) {
  const time = table === "fs_entries" ? "modified_at" : "updated_at";
  rows.forEach((given, index) => {
    // The order of the spreads matters: shared values replace the defaults, and a row's own values
    // replace both. So "ben" wins over "anna", and "docs" over "drive_items-0".
    const row = { id: `${table}-${index}`, [time]: index, ...common, ...given };
    const names = Object.keys(row);
    const marks = names.map(() => "?");
    // An array inside a template string is joined with commas, so two columns give "id,name" and
    // "?,?".
    sqlite.run(`INSERT INTO ${table} (${names}) VALUES (${marks})`, Object.values(row));
  });
}

const home = { space_id: "home" };
// The nameless file has to get its label from its path. "Inner plan" lies inside Docs and counts
// only while Docs is among the browsed items.
add(
  "drive_items",
  { ...home, type: "folder" },
  { id: "docs", name: "Docs", path: "Docs" },
  { name: "", path: "docs/plan.md", type: "file" },
  { name: "Inner plan", path: "Docs/Inner plan", parent_drive_item_id: "docs" },
  { id: "trashed", name: "Old plan", path: "Old plan", deleted_at: 1 },
  { id: "foreign", name: "Foreign plan", path: "Foreign plan", space_id: "other" },
);
// The ids are made from the index, so "threads-1" is Plan B, the root of "Child plan".
add(
  "threads",
  { ...home, user_id: "anna" },
  { title: "Übersicht [alt]", last_message_at: 1 },
  { title: "Plan B", last_message_at: 2 },
  { title: "Child plan", root_thread_id: "threads-1" },
  { title: "Ben's plan", user_id: "ben" },
  { title: "Foreign plan", space_id: "other" },
);
// These names test how letters are compared: dotted and dotless i, ß against ss, full-width
// letters, a separate combining mark and a curly apostrophe.
add(
  "skills",
  home,
  { name: "Think", description: "Makes a plan" },
  { name: "İzmir'de IŞIK" },
  { name: "Hauptstraße ＡＢ１" },
  { name: "Oma Ka\u0308the’s 見積書（改）㈱" },
);
add(
  "automations",
  { ...home, schedule: "0 9 * * *" },
  { name: "Plan the day", enabled: 1 },
  { name: "Plan the week", enabled: 0 },
);
// The two empty rows have different ids but the same container and path, so they must come out as
// one entry. The last two lie in a foreign and in a deleted container.
add(
  "fs_entries",
  { container_drive_item_id: "docs", parent_path: "2026", name: "plan.txt" },
  {},
  {},
  { name: "SKILL.md" },
  { container_drive_item_id: "foreign" },
  { container_drive_item_id: "trashed" },
);

function search(query: string, more?: Partial<PoolSearch>) {
  // The driver answers at once, while the search expects a promise, so the call is wrapped in an
  // async function.
  const db: PoolSearch["db"] = { getAll: async (sql, params) => sqlite.run(sql, params).rows };
  return runSearchPools({ db, spaceId: "home", userId: "anna", query, browsingFiles: [], ...more });
}

// The labels are listed pool by pool, newest first within each. For "PLAN" that means a drive
// item, a thread, a skill, two automations and a file.
test.each<[string, Partial<PoolSearch>, string[]]>([
  [" ", {}, ["plan.md", "Docs", "Plan B", "Übersicht [alt]"]],
  ["PLAN", {}, ["plan.md", "Plan B", "Think", "Plan the week", "Plan the day", "plan.txt"]],
  ["inner", {}, []],
  ["inner", { browsingFiles: ["docs"] }, ["Inner plan"]],
  ["über [ALT", {}, ["Übersicht [alt]"]],
  ["ü*t", {}, []],
  ["izmir ışık", {}, ["İzmir'de IŞIK"]],
  ["ıZMİR", {}, ["İzmir'de IŞIK"]],
  ["strasse ab1", {}, ["Hauptstraße ＡＢ１"]],
  ["STRAẞE ａ", {}, ["Hauptstraße ＡＢ１"]],
  ["käthe's", {}, ["Oma Ka\u0308the’s 見積書（改）㈱"]],
  ["見積書（改）㈱", {}, ["Oma Ka\u0308the’s 見積書（改）㈱"]],
  ["skill", {}, []],
  ["plan", { spaceId: null }, []],
])("finds for %j with %j", async (query, more, labels) => {
  const pools = await search(query, more);
  // Flattening relies on the order of the keys in the object that runSearchPools returns.
  expect(Object.values(pools).flatMap((pool) => pool.map(({ label }) => label))).toEqual(labels);
});

test("says where a thing lies, and when an automation runs", async () => {
  // "Plan the week" was added later and comes first. It is switched off, so it says so instead of
  // giving its schedule.
  expect(await search("plan")).toMatchObject({
    driveItems: [{ parentPath: "docs", iconName: "file" }],
    automations: [{ sublabel: "Disabled" }, { sublabel: "Every day at 9:00 AM" }],
    fsEntries: [{ id: "fs:docs:2026/plan.txt", sublabel: "Docs/2026", isDir: false }],
  });
});

test("finds the storage by the name that the drive shows", async () => {
  // The language outlives a test, so it is set back to English even if the test fails.
  onTestFinished(async () => void (await activateLocale("en")));
  add(
    "drive_items",
    { space_id: "kept" },
    { id: "kept", name: "Files", path: "Files", type: "storage" },
  );
  await activateLocale("tr");
  // The row holds the name "Files", which "dosya" does not match. Only the translated name can
  // lead to it.
  const { driveItems } = await search("dosya", { spaceId: "kept" });
  expect(driveItems.map(({ label }) => label)).toEqual(["Dosyalar"]);
});
