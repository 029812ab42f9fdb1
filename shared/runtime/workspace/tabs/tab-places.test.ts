/*
 * Checks where TabPlaces puts a selected block, and single tabs among pins.
 */
import { expect, test } from "vitest";
import { makeStrip } from "./testing.ts";

test.each([
  [4, "ADEBC"],
  [0, "BCADE"],
  [2, "ABCDE"],
  [9, "ADEBC"],
])("B and C dropped at place %i give %s", (target, order) => {
  const { places, selection, strip } = makeStrip("ABCDE");
  // C is selected before B, yet the block keeps the order of the list.
  for (const letter of "CB") selection.toggle(letter);
  places.moveSelected(target);
  expect(strip()).toBe(order);
});

test.each([
  [0, 1, "BDAC"],
  [2, 3, "DBCA"],
  [1, 2, "DBAC"],
  [3, 0, "DBAC"],
])("with D and B pinned, a move from %i to %i gives %s", (from, to, order) => {
  const { pins, places, strip } = makeStrip("ABCD");
  // The strip starts as DBAC; moving from 1 to 2 would cross the pins' border and changes nothing.
  for (const letter of "DB") pins.pinTab(letter);
  places.moveVisually(from, to);
  expect(strip()).toBe(order);
});
