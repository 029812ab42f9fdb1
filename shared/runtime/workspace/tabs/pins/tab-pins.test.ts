/*
 * Checks which open tab fills the slot of a pin, and what takes its place when none is open.
 */
import { expect, test } from "vitest";
import { listedTab, makeStrip } from "../testing.ts";

// Tab b has the config of B, so the one pin represents both. While neither is active the first in
// the strip wins.
test("of two tabs for which a pin stands, the active one has its slot", () => {
  const { list, pins, strip } = makeStrip("ABC");
  list.tabs = [...list.tabs, Object.assign(listedTab("B"), { id: "b" })];
  pins.pinTab("B");
  expect(strip()).toBe("BACb");
  list.activeTabId = "b";
  expect(strip()).toBe("bABC");
});

test("one tab without content stands in for a pinned thread that is not open", () => {
  const { pins } = makeStrip("A");
  pins.pinTab("A");
  pins.pinConfig({ type: "thread", threadId: "t" }, "T");
  const [a, thread] = pins.slots.flatMap(({ pin }) => pin ?? []);
  if (!a || !thread) throw new Error("Nothing is pinned.");
  expect(pins.shellOf(a)).toBeUndefined();
  expect(pins.tabOrShellOf(thread)?.id).toBe(`pin-shell-${thread.id}`);
  expect(pins.shellOf(thread)).toBe(pins.tabOrShellOf(thread));
});
