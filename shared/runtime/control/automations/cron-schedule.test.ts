/*
 * Checks the words for each mode, with steps that do and don't divide the hour or day evenly. The
 * input " 05 0 * * * " shows that outer spaces and a leading zero don't make a schedule custom.
 */
import { expect, test } from "vitest";
import { describeCronSchedule } from "./cron-schedule.ts";

test.each([
  ["*/15 * * * *", "Every 15 minutes"],
  ["*/45 * * * *", "Every hour at 0 and 45 minutes past"],
  ["30 */9 * * *", "Every day at 12:30 AM, 9:30 AM, and 6:30 PM"],
  ["45 */2 * * *", "Every 2 hours at 45 minutes past"],
  [" 05 0 * * * ", "Every day at 12:05 AM"],
  ["0 12 * * 6,0,3", "Every Sunday, Wednesday, and Saturday at 12:00 PM"],
  ["0 9 * * 1#2", "Every second Monday at 9:00 AM"],
  ["0 9 * * 5L", "Every last Friday at 9:00 AM"],
  ["30 17 15 * *", "Monthly on day 15 at 5:30 PM"],
  ["0 9 15 * 1", "Custom schedule: 0 9 15 * 1"],
  ["0 9 * *", "Custom schedule: 0 9 * *"],
  ["", "Choose a schedule"],
])("%j reads %j", (expression, text) => {
  expect(describeCronSchedule(expression)).toBe(text);
});
