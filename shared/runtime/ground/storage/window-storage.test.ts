/*
 * Checks how windows share one storage through key prefixes: scoping a window's keys, sweeping
 * those of closed windows, and handing one user's keys to another window. The cases look at the
 * raw keys, since the scoped view hides the prefix.
 */
import { expect, test } from "vitest";
import { memoryStorage } from "../../testing.ts";
import {
  cleanupWindowStorageKeys,
  moveUserKeys,
  scopeStorageKeys,
  windowPrefix,
} from "./window-storage.ts";

test("keeps a window's keys apart and shares the global ones", () => {
  const entries = new Map<string, string>();
  const storage = scopeStorageKeys(windowPrefix("prod", "w1"), memoryStorage(entries));
  storage.set("pane-tabs:work", "a");
  storage.set("last_active_session:user:u1", "b");

  expect([...entries.keys()]).toEqual([
    "tovane:prod:w:w1:pane-tabs:work",
    "last_active_session:user:u1",
  ]);
  expect(storage.get("pane-tabs:work")).toBe("a");
});

test("sweeps only the keys of closed windows, and keeps its count when the storage refuses", () => {
  const keys = ["tovane:prod:w:w2:x", "tovane:prod:locale", "other:w:w1:x", "tovane:prod:w:w1:x"];
  const removed: string[] = [];
  // Only the last key goes: w2 is live, and the two in the middle do not match the pattern of
  // window keys.
  expect(cleanupWindowStorageKeys(new Set(["w2"]), keys, (key) => removed.push(key))).toBe(1);
  expect(removed).toEqual(["tovane:prod:w:w1:x"]);

  const refuseSecond = (key: string) => {
    if (key.includes("w2")) throw new Error("denied");
  };
  // Reversed, w1 is removed before w2 throws, so the count is 1; in the first order it would be 0.
  expect(cleanupWindowStorageKeys(new Set(), [...keys].reverse(), refuseSecond)).toBe(1);
});

test("what a window has stored of one user goes to another window", () => {
  const entries = new Map([
    ["w:1:tabs:user:anna:home", "a"],
    ["w:1:tabs:user:ben:home", "b"],
    ["w:3:tabs:user:anna:home", "c"],
  ]);
  moveUserKeys(memoryStorage(entries), "anna", "w:1:", "w:2:");
  expect([...entries].sort()).toEqual([
    ["w:1:tabs:user:ben:home", "b"],
    ["w:2:tabs:user:anna:home", "a"],
    ["w:3:tabs:user:anna:home", "c"],
  ]);
});
