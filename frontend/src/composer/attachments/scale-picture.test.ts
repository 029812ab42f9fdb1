/*
 * Checks fittedSize for wide and tall pictures, one that already fits, and a strip whose short
 * side would round to 0.
 */
import { expect, test } from "vitest";
import { fittedSize } from "./scale-picture.ts";

test.each([
  [4000, 3000, 1568, 1176],
  [1000, 3000, 523, 1568],
  [800, 600, 800, 600],
  [9000, 1, 1568, 1],
])("a picture of %d × %d is sent as %d × %d", (width, height, ...fitted) => {
  expect(Object.values(fittedSize({ width, height }))).toEqual(fitted);
});
