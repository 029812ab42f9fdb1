/*
 * Checks the preferences store in both directions: from columns to getters, and from setters to
 * database calls. The cases cover odd stored values, several choices made before a row exists,
 * changes of row and user, and the carrying over of old device keys. The fake database keeps
 * nothing, so writes are judged by the calls made, and each answer plays the part of a watch
 * result.
 */
import { runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { memoryStorage } from "../../testing.ts";
import { runtimeWithSettings } from "./testing.ts";

/**
 * Pending promise callbacks run before setImmediate fires, so awaiting this lets writes and the
 * carrying over finish.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

// Only 1 or true means incognito, so 2 reads as false; "ask" is normalised to "work"; dismissals
// that are no array, or entries that are no string, are dropped.
test.each([
  [{ incognito: 1 }, { incognito: true }],
  [{ incognito: 2 }, { incognito: false }],
  [{ default_mode: "ask" }, { defaultMode: "work" }],
  [{ dismissed_announcements: '["a",1]' }, { dismissedAnnouncementIds: ["a"] }],
  [{ dismissed_announcements: "{}" }, { dismissedAnnouncementIds: [] }],
])("reads %j", (columns, expected) => {
  const { runtime, answer } = runtimeWithSettings();
  answer(columns);
  expect(runtime.userPreferences).toMatchObject(expected);
});

test("makes one row however many choices come before it is back, and takes none of them back", () => {
  const { runtime, db, answer } = runtimeWithSettings();
  const { userPreferences } = runtime;
  answer(null);
  expect(db.insert).not.toHaveBeenCalled();

  // The first choice reserves an id and inserts. The second finds that reservation and upserts
  // under the same id, which ends in an update because the fake reports one changed row.
  runtime.theme.setMode("light");
  runtime.locale.setLocale("en");
  const id = userPreferences.row?.id as string;
  expect(db.insert.mock.calls).toEqual([
    ["settings", { id, user_id: "anna", theme_mode: "light" }],
  ]);
  expect(db.update.mock.calls).toEqual([
    ["settings", { user_id: "anna", locale: "en" }, "id = ?", [id]],
  ]);

  // This answer was read before the locale was written. Both writes are still pending, as nothing
  // has been awaited, so they are laid over the row and "en" outlives the null.
  answer({ id, theme_mode: "light", locale: null });
  expect(userPreferences.row).toMatchObject({ theme_mode: "light", locale: "en" });
});

test("changes the stored row by its id, and follows other devices", async () => {
  const { runtime, db, answer } = runtimeWithSettings();
  const { userPreferences } = runtime;
  answer({ effort_by_model: '{"a":"low","b":3}' });
  expect([userPreferences.effortFor("a"), userPreferences.effortFor("b")]).toEqual(["low", null]);

  // Only "a" was a valid choice, since the value of "b" is a number. Removing it leaves none, and
  // the column becomes null. The two setters after it refuse their values and write nothing.
  userPreferences.setEffortFor("a", null);
  userPreferences.setDefaultMode("ask");
  userPreferences.setDefaultModelId("");
  expect(db.update.mock.calls).toEqual([
    ["settings", { effort_by_model: null }, "id = ?", ["stored"]],
  ]);
  // Without this the write above would still be pending and its null would hide "max".
  await settle();
  answer({ effort_by_model: '{"a":"max"}' });
  expect(userPreferences.effortFor("a")).toBe("max");
});

test("forgets the row with its user, and writes nothing without one", () => {
  const { runtime, db, session, answer } = runtimeWithSettings();
  answer({ incognito: 1 });
  // Losing the user drops the settings, so the choice on the next line has no row to go to.
  runInAction(() => (session.user = null));
  runtime.incognito.setEnabled(true);
  expect(runtime.userPreferences).toMatchObject({ row: null, loaded: false, incognito: false });
  expect([...db.insert.mock.calls, ...db.update.mock.calls]).toEqual([]);
});

/**
 * The effort value is an array, not a record, so it is left out of the carried row although its
 * key is emptied with the others.
 */
function withLegacyKeys() {
  const entries = new Map([
    ["ai:default-model", "a/b"],
    ["ai:model-effort", "[]"],
    ["tovane:incognito-default", "true"],
  ]);
  return { entries, ...runtimeWithSettings({}, { storage: memoryStorage(entries) }) };
}

test("carries old keys over once the first sync has brought no row, and again after a failure", async () => {
  const { db, entries, syncStatus, answer } = withLegacyKeys();
  const logError = vi.spyOn(console, "error").mockImplementation(() => {});
  runInAction(() => (syncStatus.hasSynced = false));
  answer(null);
  await settle();
  expect(db.insert).not.toHaveBeenCalled();

  db.insert.mockRejectedValueOnce(new Error("disk full"));
  // Zero changed rows make the upsert of the second attempt go on to an insert, under the id
  // reserved by the first.
  db.update.mockResolvedValue({ rows: [], rowsAffected: 0, changes: 0 });
  runInAction(() => (syncStatus.hasSynced = true));
  await settle();
  logError.mockRestore();
  expect(entries.get("ai:default-model")).toBe("a/b");

  // The new empty answer clears the values shown by the failed write and starts the carrying over
  // again.
  answer(null);
  await settle();
  const [failed, repeated] = db.insert.mock.calls.map(([, row]) => row);
  expect(repeated).toEqual({
    id: failed?.id,
    user_id: "anna",
    default_model_id: "a/b",
    incognito: 1,
  });
  expect([...entries.values()]).toEqual(["", "", ""]);
});

test("leaves the old keys alone when the row has arrived and the watch has not told yet", async () => {
  const { db, answer } = withLegacyKeys();
  // The direct query finds a row where the watch has reported none, which stops the carrying over
  // before it writes.
  db.getAll.mockResolvedValue([{ id: "stored" }]);
  answer(null);
  await settle();
  expect(db.insert).not.toHaveBeenCalled();
});
