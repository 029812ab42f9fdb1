/*
 * Checks the wording around its limits: 359.7 minutes round to 360 and so read as a time of day,
 * while that time itself is not rounded up.
 */
import { expect, test } from "vitest";
import { nextRunLabel } from "./next-run-text.ts";

/**
 * Local time, 8 PM on 5 March, as months count from 0.
 */
const now = new Date(2026, 2, 5, 20, 0).getTime();

test.each([
  [0.5, "Next run in less than 1m"],
  [42, "Next run in 42m"],
  [59.7, "Next run in 1h"],
  [125, "Next run in 2h 5m"],
  [239.7, "Next run in 4h"],
  [359.7, "Next run tomorrow at 1:59 AM"],
  [48 * 60, "Next run mar 7 at 8:00 PM"],
])("a run in %d minutes reads %j", (minutes, text) => {
  expect(nextRunLabel(now + minutes * 60_000, now)).toBe(text);
});
