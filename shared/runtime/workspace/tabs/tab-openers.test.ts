/*
 * Checks which tab successorOf of TabOpeners chooses after another has closed.
 */
import { expect, test } from "vitest";
import { TabOpeners } from "./tab-openers.ts";
import { listedTab } from "./testing.ts";

test.each([
  ["what it opened", "A", "C"],
  ["what its opener has opened too", "C", "D"],
  ["its opener", "E", "B"],
  ["the tab in its place", "F", "G"],
  ["the last one", "G", "F"],
])("after a closed tab comes %s", (_what, closed, next) => {
  const openers = new TabOpeners();
  // "CA" says that A opened C.
  for (const [tab = "", opener = ""] of ["CA", "DA", "EB"]) openers.set(tab, opener);
  const others = [..."ABCDEFG"].filter((id) => id !== closed).map(listedTab);
  // F leaves place 5, where G now stands. G leaves place 6, which is clamped to 5 and gives F.
  expect(openers.successorOf(closed, "ABCDEFG".indexOf(closed), others)?.id).toBe(next);
});
