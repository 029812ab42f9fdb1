import { expect, test } from "vitest";
import { nextRunTime } from "./next-run.ts";

const now = Date.parse("2026-03-27T12:00:00Z");

test.each([
  ["0 9 * * *", "Europe/Berlin", "2026-03-28T08:00:00.000Z"],
  // Clocks have gone forward by then.
  ["0 9 * * 1#1", "Europe/Berlin", "2026-04-06T07:00:00.000Z"],
  ["0 9 * * 2L", "UTC", "2026-03-31T09:00:00.000Z"],
  ["0 9 30 2 *", "UTC", null],
  ["every monday", "UTC", null],
  ["@daily", "UTC", null],
  ["0 0 9 * * *", "UTC", null],
  ["0 9 * * *", "Nowhere/Else", null],
])("%j in %s runs next at %s", (expression, timezone, time) => {
  expect(nextRunTime(expression, now, timezone)).toBe(time && Date.parse(time));
});
