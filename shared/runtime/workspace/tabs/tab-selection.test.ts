import { expect, test } from "vitest";
import { makeStrip } from "./testing.ts";

test("a range runs as the strip is drawn, from the tab clicked last, else the active one", () => {
  const { pins, selection } = makeStrip("ABCDEF");
  const selected = () => [...selection.tabIds].join("");
  pins.pinTab("E");
  selection.selectRange("D");
  expect(selected()).toBe("DF");
  selection.toggle("A");
  selection.addRange("E");
  expect(selected()).toBe("DFAE");
  for (const closed of "DE") selection.drop(closed);
  expect(selected()).toBe("FA");
  selection.selectRange("D");
  expect(selected()).toBe("DF");
});
