/*
 * Checks which tabs get a card at a given window width, also around a first, last or vanished tab,
 * and how wide the panel becomes.
 */
import { expect, test } from "vitest";
import { cardsAround, widthOfCards } from "./switcher-cards.ts";

const ids = [..."abcdefghijklmnopqrst"];

test.each([
  [960, "a", "abcdef"],
  [960, "j", "ghijkl"],
  [960, "t", "opqrst"],
  [960, "gone", "abcdef"],
  [2800, "j", ids.join("")],
  [100, "j", "j"],
])("a window %i px wide shows around %s the cards %s", (width, middle, shown) => {
  expect(cardsAround(ids, middle, width).join("")).toBe(shown);
});

// One card takes 200 px and 32 px of padding, so 232; each further one adds 212, its width and a
// gap of 12.
test("cards that need not shrink are 200 px wide", () => {
  expect([1, 2, 3].map(widthOfCards)).toEqual([232, 444, 656]);
});
