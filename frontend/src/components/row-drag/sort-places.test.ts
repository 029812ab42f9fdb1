/*
 * Checks how far each item of a row moves for a given drop.
 */
import { expect, test } from "vitest";
import { shiftsForDrop } from "./sort-places.ts";

// With gaps of 4.
const places = [
  { id: "a", left: 6, width: 100 },
  { id: "b", left: 110, width: 70 },
  { id: "c", left: 184, width: 100 },
  { id: "d", left: 288, width: 100 },
];

// `new Set("ac")` holds "a" and "c". In the first case b moves to 6, and a to 6 + 70 + 4 = 80.
test.each([
  ["a", "b", { a: 74, b: -104 }],
  ["c", "a", { a: 104, b: 104, c: -178 }],
  ["ac", "d", { a: 178, b: -104, c: 104, d: -208 }],
  ["ac", "c", {}],
  ["a", undefined, {}],
])("makes room for %s over %s", (lifted, target, shifts) => {
  expect(Object.fromEntries(shiftsForDrop(places, new Set(lifted), target))).toEqual(shifts);
});
