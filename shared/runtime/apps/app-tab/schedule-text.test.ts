/*
 * Pins down which cron schedules scheduleText puts into words and which it gives back unchanged.
 */
import { expect, test } from "vitest";
import { scheduleText } from "./schedule-text.ts";

// The pairs where both texts are equal are the fallback: a two-hour step, a single day by name, a
// day of the month, and text that is no schedule.
test.each([
  ["* * * * *", "Every minute"],
  ["*/1 * * * *", "Every minute"],
  ["*/15 * * * *", "Every 15 minutes"],
  ["0 * * * *", "Every hour"],
  ["5 * * * *", "Every hour at :05"],
  ["0 */2 * * *", "0 */2 * * *"],
  ["0 0 * * *", "Daily at 12 AM"],
  ["0 8 * * 1-5", "Weekdays at 8 AM"],
  ["0 8 * * MON-FRI", "Weekdays at 8 AM"],
  ["30 14 * * 1", "Every Monday at 2:30 PM"],
  ["0 9 * * 1,3", "Monday, Wednesday at 9 AM"],
  ["0 9 * * 6,0", "Weekends at 9 AM"],
  ["0 9 * * MON", "0 9 * * MON"],
  ["0 0 1 * *", "0 0 1 * *"],
  ["soon", "soon"],
])("%j reads %j", (schedule, text) => {
  expect(scheduleText(schedule)).toBe(text);
});
