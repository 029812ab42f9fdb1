/*
 * Checks both directions between a schedule and its cron expression, and the reading of typed
 * times. The first table includes an expression that only the custom mode can hold, "0 9 15 * 1".
 */
import { expect, test } from "vitest";
import { buildCronExpression, formatTimeField, parseTimeField } from "./build-cron.ts";
import { type CronSchedule, parseCronSchedule } from "./cron-schedule.ts";

test.each([
  "* * * * *",
  "*/15 * * * *",
  "30 */2 * * *",
  "0 9 * * *",
  "0 9 * * 0,6",
  "0 9 * * 1#2",
  "0 9 * * 5L",
  "30 17 15 * *",
  "0 9 15 * 1",
])("%j is built again from what was read", (expression) => {
  expect(buildCronExpression(parseCronSchedule(expression))).toBe(expression);
});

// An empty week falls back to the workdays, 40 comes down to 31, the fraction takes the fallback
// 1, and interval 0 rises to 1, which is written as a plain star.
test.each<[Partial<CronSchedule>, string]>([
  [{ mode: "weekly", weeklyDays: [] }, "0 9 * * 1,2,3,4,5"],
  [{ mode: "monthly", monthDay: 40 }, "0 9 31 * *"],
  [{ mode: "monthly", monthDay: 1.5 }, "0 9 1 * *"],
  [{ mode: "minutes", minuteInterval: 0 }, "* * * * *"],
])("%j gives %j", (fields, expression) => {
  expect(buildCronExpression({ ...parseCronSchedule("0 9 * * *"), ...fields })).toBe(expression);
});

test.each([
  [" 9:05 ", "09:05"],
  ["24:00", undefined],
  ["9:5", undefined],
  ["9", undefined],
])("the time %j reads as %j", (text, time) => {
  const read = parseTimeField(text);
  expect(read ? formatTimeField(read.hour, read.minute) : undefined).toBe(time);
});
