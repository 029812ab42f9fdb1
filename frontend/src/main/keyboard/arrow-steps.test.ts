/*
 * Checks `placeTowards` on a small made-up page, without a DOM. Each row of the table names a
 * start, a key and the control expected, with `undefined` where the key leads nowhere.
 */
import { expect, test } from "vitest";
import { placeTowards } from "./arrow-steps.ts";

const at = (name: string, left: number, top: number, height: number) => {
  return { name, left, top, bottom: top + height };
};

/** A search above two columns of cards, each with a button, and a last row that is not full. */
const places = [
  at("search", 0, 0, 30),
  ...["a", "b", "c"].flatMap((name, index) => {
    // Two columns 300 apart, rows 64 apart: `c` has index 2, so it lands at left 0, top 114, just
    // below `a`, which ends at 112.
    const [left, top] = [(index % 2) * 300, 50 + Math.floor(index / 2) * 64];
    return [at(name, left, top, 62), at(`${name}'s button`, left + 250, top + 17, 28)];
  }),
];

test.each([
  ["search", "ArrowDown", "a"],
  ["a", "ArrowUp", "search"],
  ["a", "ArrowRight", "a's button"],
  ["a's button", "ArrowRight", "b"],
  ["b", "ArrowLeft", "a's button"],
  ["a's button", "ArrowLeft", "a"],
  ["a", "ArrowDown", "c"],
  ["a's button", "ArrowDown", "c's button"],
  ["b's button", "ArrowDown", "c's button"],
  ["c's button", "ArrowUp", "a's button"],
  ["b's button", "ArrowRight", undefined],
  ["c", "ArrowDown", undefined],
  ["a", "Enter", undefined],
])("from %s, %s leads to %s", (start, key, expected) => {
  const from = places.find(({ name }) => name === start) ?? at("", 0, 0, 0);
  expect(placeTowards(key, from, places)?.name).toBe(expected);
});
