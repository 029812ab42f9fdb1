import { expect, test } from "vitest";
import { startStrip } from "../panes/testing.ts";

test("a range runs as the strip is drawn, from the tab clicked last, else the active one", () => {
  const { tabs, id, strip } = startStrip("ABCDEF");
  const selected = () => [...tabs.selectedTabIds].map((key) => tabs.getTab(key)?.title).join("");
  tabs.pinTab(id("E"));
  tabs.selectRange(id("D"));
  expect(selected()).toBe("DF");
  tabs.toggleTabSelection(id("A"));
  tabs.addRangeToSelection(id("E"));
  expect(selected()).toBe("DFAE");
  tabs.closeTab(id("D"));
  expect(tabs.selectedTabCount).toBe(3);
  tabs.closeSelectedTabs();
  expect([strip(), selected()]).toEqual(["BC", ""]);
});

test.each([
  [4, "ADEBC"],
  [0, "BCADE"],
  [2, "ABCDE"],
  [9, "ADEBC"],
])("B and C dropped at place %i give %s", (target, order) => {
  const { tabs, id, strip } = startStrip("ABCDE");
  for (const letter of "CB") tabs.toggleTabSelection(id(letter));
  tabs.reorderSelectedTabs(target);
  expect(strip()).toBe(order);
});

test.each([
  [0, 1, "BDAC"],
  [2, 3, "DBCA"],
  [1, 2, "DBAC"],
  [3, 0, "DBAC"],
])("with D and B pinned, a move from %i to %i gives %s", (from, to, order) => {
  const { tabs, id, strip } = startStrip("ABCD");
  for (const letter of "DB") tabs.pinTab(id(letter));
  tabs.reorderVisualTabs(from, to);
  expect(strip()).toBe(order);
});
