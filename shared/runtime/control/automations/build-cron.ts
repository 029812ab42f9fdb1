/*
 * Turns the fields of a schedule into a five-field cron expression, and a time of day into text
 * and back. The mode chooses which fields are written, and the numbers pass through one clamping
 * helper first, so a half-typed or impossible number still gives an expression. Custom text is the
 * exception: it is only trimmed.
 */
import { msg } from "@lingui/core/macro";
import type { CronSchedule } from "./cron-schedule.ts";

/** Every day at 9:00. */
export const DEFAULT_CRON_EXPRESSION = "0 9 * * *";

export const monthlyWeekOptions = [
  { value: 1, label: msg`First` },
  { value: 2, label: msg`Second` },
  { value: 3, label: msg`Third` },
  { value: 4, label: msg`Fourth` },
  { value: "last", label: msg`Last` },
] as const;

/** The expression of a schedule. A number that is out of its range gets the nearest one in it. */
export function buildCronExpression(schedule: CronSchedule): string {
  const minute = clamped(schedule.minute, 0, 59, 0);
  const hour = clamped(schedule.hour, 0, 23, 9);
  switch (schedule.mode) {
    case "minutes":
      return `${stepOf(clamped(schedule.minuteInterval, 1, 59, 1))} * * * *`;
    case "hourly":
      return `${minute} ${stepOf(clamped(schedule.hourInterval, 1, 23, 1))} * * *`;
    case "daily":
      return `${minute} ${hour} * * *`;
    case "weekly":
      return `${minute} ${hour} * * ${weekdaysOf(schedule)}`;
    case "monthly":
      if (schedule.monthlyMode === "nth-weekday") {
        return `${minute} ${hour} * * ${monthlyWeekdayOf(schedule)}`;
      }
      return `${minute} ${hour} ${clamped(schedule.monthDay, 1, 31, 1)} * *`;
    case "custom":
      return schedule.custom.trim();
  }
}

/** "09:05". */
export function formatTimeField(hour: number, minute: number): string {
  const fields = [clamped(hour, 0, 23, 9), clamped(minute, 0, 59, 0)];
  return fields.map((field) => String(field).padStart(2, "0")).join(":");
}

/** Null until the text is a whole time. */
export function parseTimeField(text: string): { hour: number; minute: number } | null {
  // Without a match the list is empty and both parts are undefined. The skipped first entry is the
  // whole match, which Number makes NaN. "24:00" fits the pattern, so the range check has to turn
  // it down.
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(text.trim())?.map(Number) ?? [];
  if (hour === undefined || minute === undefined || hour > 23 || minute > 59) return null;
  return { hour, minute };
}

export function clamped(value: number, low: number, high: number, fallback: number): number {
  // Only whole numbers are clamped: 40 with a high of 31 gives 31, while 1.5 or NaN gives the
  // fallback.
  return Number.isInteger(value) ? Math.min(Math.max(value, low), high) : fallback;
}

function stepOf(interval: number): string {
  return interval === 1 ? "*" : `*/${interval}`;
}

function weekdaysOf({ weeklyDays }: CronSchedule): string {
  // Duplicates go and the days are put in order, so [3, 0, 3] gives "0,3". The default sort
  // compares as text, which is right for single digits.
  const days = [...new Set(weeklyDays)].filter((day) => day >= 0 && day < 7).sort();
  return days.join(",") || "1,2,3,4,5";
}

function monthlyWeekdayOf({ monthlyWeek, monthlyWeekday }: CronSchedule): string {
  const weekday = clamped(monthlyWeekday, 0, 6, 1);
  return monthlyWeek === "last" ? `${weekday}L` : `${weekday}#${clamped(monthlyWeek, 1, 4, 1)}`;
}
