/*
 * Checks which value is shown for a row while pushed news and synced data differ, and how long
 * that news is kept. Each test feeds a fresh overlay with changes or edits and reads it back by
 * its getters. Time is faked, so lifetimes of 30 and 300 seconds pass by advancing the clock.
 */
import { autorun } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { InstantOverlay } from "./instant-overlay.ts";

let instant: InstantOverlay;

// Entries end by `Date.now()` and are swept by `setTimeout`, so both have to be faked together.
beforeEach(() => {
  vi.useFakeTimers();
  instant = new InstantOverlay();
});
afterEach(() => vi.useRealTimers());

const row = { table: "apps", id: "a:1" };

// A synced row from 99 is older than the news from 100, one from 100 is not. A null in the changes
// is a value and is shown. The path is synced again because the second update replaced the first
// as a whole.
test.each([
  ["name", 99, "New"],
  ["name", 100, "synced"],
  ["icon", 99, null],
  ["path", 99, "synced"],
])("shows for the %s of a row from %i: %s", (column, rowUpdatedAt, expected) => {
  instant.handleEvent({ ...row, changes: { path: "older" }, updatedAt: 100 });
  instant.handleEvent({ ...row, changes: { name: "New", icon: null }, updatedAt: 100 });
  expect(instant.get("apps", "a:1", column, "synced", rowUpdatedAt)).toBe(expected);
});

test("forgets each thing its own time after the last news of it", () => {
  const update = { ...row, op: "update", changes: { name: "New" }, updatedAt: 1 } as const;
  const knownAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    const name = instant.getOverlay("apps", "a:1", "name");
    return [name, instant.getInsertedRows("apps"), instant.isDeleted("apps", "a:1")];
  };
  instant.handleBatch([
    update,
    { ...update, id: "other" },
    { ...row, op: "insert", row: { name: "Old" } },
    { table: "apps_too", id: "b", op: "insert", row: {} },
    { ...row, op: "delete" },
  ]);
  expect(knownAfter(20_000)).toEqual(["New", [{ id: "a:1", name: "Old" }], true]);
  instant.handleBatch([update]);
  // The update came again at 20 s and now ends at 50 s, so at 49,999 ms it is still known. The
  // insert and the other row ended at 30 s; the deletion stays until 300 s.
  expect(knownAfter(29_999)).toEqual(["New", [], true]);
  expect(instant.getOverlay("apps", "other", "name")).toBeUndefined();
  expect(knownAfter(1)).toEqual([undefined, [], true]);
  expect(knownAfter(250_000)).toEqual([undefined, [], false]);
});

test("what is back is not deleted any more", () => {
  instant.handleBatch([{ ...row, op: "delete" }]);
  expect(instant.isDeleted("apps", "a:1")).toBe(true);
  instant.handleBatch([{ ...row, op: "insert", row: {} }]);
  expect(instant.isDeleted("apps", "a:1")).toBe(false);
});

test("shows an edit at once, and the old value when it fails", async () => {
  const name = () => instant.get("apps", "a:1", "name", "synced", 0);
  const edit = { ...row, changes: { name: "New" }, prev: { name: "Old" } };
  expect(await instant.optimistic(edit, async () => name())).toBe("New");
  const failure = new Error("Refused");
  await expect(instant.optimistic(edit, () => Promise.reject(failure))).rejects.toBe(failure);
  // The failure writes `prev` as a newer update, so the old value comes from the overlay, not from
  // sync.
  expect(name()).toBe("Old");
  instant.clear();
  expect([name(), vi.getTimerCount()]).toEqual(["synced", 0]);
});

// `handleBatch` and the sweep of the expired entries are one action each, so the observer runs
// again after the whole batch.
test("wakes an observer once for a thousand changes, and once when they end", () => {
  const ids = Array.from({ length: 1_000 }, (_, index) => String(index));
  const seen: number[] = [];
  const stop = autorun(() => {
    seen.push(ids.filter((id) => instant.getOverlay("apps", id, "name")).length);
  });
  instant.handleBatch(
    ids.map((id) => ({ op: "update", table: "apps", id, changes: { name: "New" }, updatedAt: 1 })),
  );
  vi.advanceTimersByTime(30_000);
  stop();
  expect(seen).toEqual([0, 1_000, 0]);
});
