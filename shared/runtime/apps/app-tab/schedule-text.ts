/*
 * Puts a cron schedule into a short phrase in the language of the page. The expression is parsed
 * into a mode with its numbers, and the mode picks the phrase; weekly schedules go on to
 * weeklyText. Whatever has no phrase comes back as the expression itself, so a caller gets a text
 * in either case.
 */
import { t } from "@lingui/core/macro";
import { formatTwelveHourTime } from "../../../locale/date-texts.ts";
import { joinList } from "../../../locale/lists.ts";
import { speaksEnglish } from "../../../locale/page-language.ts";
import {
  everyWeek,
  minuteSteps,
  namesOf,
  parseCronSchedule,
} from "../../control/automations/cron-schedule.ts";

/** In few words, as on a card: "Weekdays at 8 AM". What has no such words stays as it is written. */
export function scheduleText(expression: string): string {
  const { hour, hourInterval, minute, minuteInterval, mode, weeklyDays } = parseCronSchedule(
    // The only names of days that are read.
    expression.replace(/MON-FRI$/, "1-5").replace(/SAT,SUN$/, "0,6"),
  );
  const time = shortTime(hour, minute);
  switch (mode) {
    case "minutes":
      // A step outside the shared list is shown as written.
      if (!minuteSteps.includes(minuteInterval)) return expression;
      return minuteInterval === 1 ? t`Every minute` : t`Every ${minuteInterval} minutes`;
    case "hourly": {
      if (hourInterval !== 1) return expression;
      // The message takes the name of this variable as its placeholder, so a new name here changes
      // the message that translations are matched to.
      const minutes = String(minute).padStart(2, "0");
      return minute === 0 ? t`Every hour` : t`Every hour at :${minutes}`;
    }
    case "daily":
      return t`Daily at ${time}`;
    case "weekly":
      return weeklyText(weeklyDays, time);
    default:
      return expression;
  }
}

function weeklyText(weeklyDays: readonly number[], time: string): string {
  // Days are compared as joined text, so this works only with the numbers in ascending order,
  // Sunday being 0.
  if (weeklyDays.join() === "1,2,3,4,5") return t`Weekdays at ${time}`;
  if (weeklyDays.join() === "0,6") return t`Weekends at ${time}`;
  const names = namesOf(weeklyDays);
  const days = joinList(names);
  // A single day has a phrase of its own: day 1 at 14:30 gives "Every Monday at 2:30 PM", while
  // days 1 and 3 are joined as a list.
  if (names.length === 1) return everyWeek(days, time);
  return t({
    message: `${days} at ${time}`,
    comment: "Some days of the week, in the form that stands alone: Monday, Wednesday",
  });
}

function shortTime(hour: number, minute: number): string {
  if (!speaksEnglish()) return formatTwelveHourTime(hour, minute);
  const minutes = minute === 0 ? "" : `:${String(minute).padStart(2, "0")}`;
  // Hours 0 and 12 both leave 0 after the division and become 12: 0:00 is "12 AM", 12:00 is "12
  // PM" and 14:30 is "2:30 PM".
  return `${hour % 12 || 12}${minutes} ${hour < 12 ? "AM" : "PM"}`;
}
