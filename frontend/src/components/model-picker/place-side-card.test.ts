/*
 * Checks where a card of 280 by 160 lands for rows at different places in a window 600 high.
 */
import { expect, test } from "vitest";
import { placeSideCard } from "./place-side-card.ts";

test.each([
  ["right of its row, where it just fits", { left: 432, top: 100 }, 1000, { left: 712, top: 100 }],
  ["left of it near the right edge", { left: 433, top: 100 }, 1000, { left: 145, top: 100 }],
  ["at the right margin of a narrow window", { left: 20, top: 100 }, 400, { left: 112, top: 100 }],
  ["at the left margin of a tiny one", { left: 20, top: 100 }, 250, { left: 8, top: 100 }],
  ["level with the row's bottom when low", { left: 0, top: 500 }, 1000, { left: 280, top: 380 }],
  ["inside the window for a row below it", { left: 0, top: 700 }, 1000, { left: 280, top: 432 }],
])("the card stands %s", (_, { left, top }, width, place) => {
  // At a width of 1000 the card's left may be 712 at most: a row at 432 gives 432 + 272 + 8 = 712,
  // one at 433 is a pixel over.
  const row = { left, top, right: left + 272, bottom: top + 40 };
  expect(placeSideCard(row, { width: 280, height: 160 }, { width, height: 600 })).toEqual(place);
});
