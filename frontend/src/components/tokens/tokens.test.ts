// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { concentricRadius, smoothCorners, tileRadius } from "./corners.ts";
import { sidebarRowHeight } from "./sidebar-metrics.ts";
import { windowControlsReserve } from "./sizes.ts";

test.each([
  ["30px", 30],
  ["", 28],
  ["abc", 28],
  ["0px", 28],
  ["-4px", 28],
])("reads the row height %j as %d", (value, height) => {
  const element = document.createElement("div");
  element.style.setProperty("--sidebar-row-height", value);
  document.body.append(element);
  expect(sidebarRowHeight(element)).toBe(height);
});

test("reserves room for the window controls of each layout", () => {
  expect(["mac", "windows", "linux", "other", undefined].map(windowControlsReserve)).toEqual([
    66, 120, 106, 66, 66,
  ]);
});

test("rounds tiles and what lies around them alike", () => {
  expect(tileRadius(17)).toBe(9);
  expect(concentricRadius(30, 16)).toBe(15);
  expect(smoothCorners("8px 8px 0 0")).toContain("calc(8px * 0.5) calc(8px * 0.5) 0 0;");
});
