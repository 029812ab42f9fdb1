/*
 * Runs the storage of browser tabs over in-memory storages: one shared by all, and one for each
 * tab. Wrapping the same tab storage again stands for a reload, and a fresh one for a new tab.
 */
import { expect, test } from "vitest";
import { memoryStorage } from "../../testing.ts";
import { storageOfTab } from "./tab-storage.ts";

const list = "tabs:user:anna:space:work";

test("a browser tab goes on as it stood, and a new one as the last of all", () => {
  const shared = memoryStorage();
  const own = [memoryStorage(), memoryStorage()];
  const open = (tab = memoryStorage()) => storageOfTab(tab, shared);
  const [first, second] = own.map(open) as [ReturnType<typeof open>, ReturnType<typeof open>];
  first.set(list, "a");
  // This read also keeps "a" as the second tab's own, so the "b" written next does not reach it.
  expect(second.get(list)).toBe("a");
  first.set(list, "b");
  first.set("current_space_id:user:anna", "s1");
  second.set("current_space_id:user:anna", "s2");
  first.set("pane-pins:x", "pins");

  const reloaded = own.map(open);
  expect(reloaded.map((tab) => tab.get(list))).toEqual(["b", "a"]);
  expect(reloaded.map((tab) => tab.get("current_space_id:user:anna"))).toEqual(["s1", "s2"]);
  expect(second.get("pane-pins:x")).toBe("pins");
  expect(open().get(list)).toBe("b");
});

test("what a tab has emptied, or never had, does not come from another", () => {
  const shared = memoryStorage();
  const [first, second] = [
    storageOfTab(memoryStorage(), shared),
    storageOfTab(memoryStorage(), shared),
  ];
  expect(first.get(list)).toBeNull();
  second.set(list, "a");
  // The read before found nothing and kept that answer, which now hides the other tab's "a".
  expect(first.get(list)).toBeNull();
  second.remove(list);
  first.set(list, "b");
  expect(second.get(list)).toBeNull();
  expect([first.keys(), second.keys()]).toEqual([[list], []]);
});

test("a full tab storage leaves no old state behind", () => {
  const tab = memoryStorage();
  const storage = storageOfTab(tab, memoryStorage());
  storage.set(list, "old");
  const { set } = tab;
  // The write is lost, so reading back gives "old" instead of "new"; the stale entry is removed
  // and the shared "new" answers.
  tab.set = () => {};
  storage.set(list, "new");
  tab.set = set;
  expect(storage.get(list)).toBe("new");
});
