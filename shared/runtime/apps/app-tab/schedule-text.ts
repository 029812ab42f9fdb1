import { t } from "@lingui/core/macro";
import { translate } from "../../../locale/i18n.ts";
import {
  MINUTE_STEPS,
  parseCronSchedule,
  WEEKDAY_NAMES,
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
      if (!MINUTE_STEPS.includes(minuteInterval)) return expression;
      return minuteInterval === 1 ? t`Every minute` : t`Every ${minuteInterval} minutes`;
    case "hourly": {
      if (hourInterval !== 1) return expression;
      const minutes = String(minute).padStart(2, "0");
      return minute === 0 ? t`Every hour` : t`Every hour at :${minutes}`;
    }
    case "daily":
      return t`Daily at ${time}`;
    case "weekly": {
      const days = daysText(weeklyDays);
      return t`${days} at ${time}`;
    }
    default:
      return expression;
  }
}

function daysText(days: readonly number[]): string {
  if (days.join() === "1,2,3,4,5") return t`Weekdays`;
  if (days.join() === "0,6") return t`Weekends`;
  const names = WEEKDAY_NAMES.filter((_, day) => days.includes(day)).map(translate);
  const listed = names.join(", ");
  return names.length === 1 ? t`Every ${listed}` : listed;
}

function shortTime(hour: number, minute: number): string {
  const minutes = minute === 0 ? "" : `:${String(minute).padStart(2, "0")}`;
  return `${hour % 12 || 12}${minutes} ${hour < 12 ? "AM" : "PM"}`;
}
