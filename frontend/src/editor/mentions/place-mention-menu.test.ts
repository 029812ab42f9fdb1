/*
 * Checks the placement in a viewport of 800 by 600 with a caret 20px high.
 */
import { expect, test } from "vitest";
import { placeMentionMenu } from "./place-mention-menu.ts";

// In the third case the caret leaves 248px below and 308px above, so the menu opens above, cut to
// 308.
test.each([
  ["below where it fits", 100, 50, 300, { top: 124, left: 50, maxHeight: 420 }],
  ["above near the bottom", 500, 50, 300, { top: 196, left: 50, maxHeight: 420 }],
  ["shrunk into the larger side", 320, 50, 900, { top: 8, left: 50, maxHeight: 308 }],
  ["below while it has no height", 500, 50, 0, { top: 524, left: 50, maxHeight: 68 }],
  ["clear of the right edge", 100, 700, 30, { top: 124, left: 372, maxHeight: 420 }],
])("opens %s", (_, top, left, height, place) => {
  const caret = { top, bottom: top + 20, left };
  expect(placeMentionMenu(caret, { width: 800, height: 600 }, height)).toEqual(place);
});
