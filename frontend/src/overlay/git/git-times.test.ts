/*
 * Checks the choice of unit and the rounding against a fixed now, so the clock plays no part.
 */
import { expect, test } from "vitest";
import { formatRelativeTime } from "./git-times.ts";

const hour = 3_600_000;

// Ninety minutes ago is -1.5 hours, which Math.round takes up to -1.
test.each([
  [0, "now"],
  [-59_000, "59 seconds ago"],
  [-90 * 60_000, "1 hour ago"],
  [-24 * hour, "yesterday"],
  [-29 * 24 * hour, "29 days ago"],
  [-364 * 24 * hour, "12 months ago"],
  [-800 * 24 * hour, "2 years ago"],
  [2 * hour, "in 2 hours"],
])("a moment %d ms from now reads as %s", (distance, text) => {
  const now = 1_790_000_000_000;
  expect(formatRelativeTime(now + distance, now)).toBe(text);
});
