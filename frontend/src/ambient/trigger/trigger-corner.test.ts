/*
 * Checks nearestCorner with a 40px pill in a window of 1000 by 600, where the middles meet at x
 * 480 and y 280; that tie counts as left and top.
 */
import { expect, test } from "vitest";
import { nearestCorner } from "./trigger-corner.ts";

test.each([
  ["exactly in the middle", 480, 280, false, false],
  ["a little beyond it", 481, 281, true, true],
  ["in the upper right", 900, 0, true, false],
])("a pill that is dropped %s goes to its corner", (_, x, y, fromRight, fromBottom) => {
  const corner = nearestCorner({ x, y, width: 40, height: 40 }, { width: 1000, height: 600 });
  expect(corner).toEqual({ fromRight, fromBottom });
});
