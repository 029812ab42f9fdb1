/*
 * Reads a cron expression into the fields that a picker edits, and puts it into words. Reading
 * tries the simple shapes in turn, and each helper answers null or an empty object for what it
 * does not know, which leaves the mode "custom" with the text intact. Describing parses first and
 * then words the result by its mode. The step lists and the wording share one helper for
 * multiples.
 */
import { t } from "@lingui/core/macro";
import { formatTwelveHourTime } from "../../../locale/date-texts.ts";
import { formatList } from "../../../locale/lists.ts";
import { weekdayNames, weekdays } from "../../../locale/weekdays.ts";

export type CronScheduleMode = "minutes" | "hourly" | "daily" | "weekly" | "monthly" | "custom";

/** A cron expression as a picker edits it. What its mode does not need keeps its default. */
export interface CronSchedule {
  mode: CronScheduleMode;
  minute: number;
  hour: number;
  minuteInterval: number;
  hourInterval: number;
  /** From 0, Sunday. */
  weeklyDays: number[];
  monthDay: number;
  monthlyMode: "day-of-month" | "nth-weekday";
  monthlyWeek: number | "last";
  monthlyWeekday: number;
  /** The expression itself. */
  custom: string;
}

const workdays = [1, 2, 3, 4, 5];
/**
 * These lie under whatever is read, so a picker that changes the mode finds usable values in the
 * fields the expression did not set.
 */
const defaults: Omit<CronSchedule, "mode" | "custom"> = {
  minute: 0,
  hour: 9,
  minuteInterval: 1,
  hourInterval: 1,
  weeklyDays: workdays,
  monthDay: 1,
  monthlyMode: "day-of-month",
  monthlyWeek: 1,
  monthlyWeekday: 1,
};

/** The steps after which an hour begins as the one before; any other leaves a shorter gap at its end. */
export const minuteSteps = stepsThatHold(60);
/** The same for a day. */
export const hourSteps = stepsThatHold(24);

/** What it cannot read has the mode "custom". */
export function parseCronSchedule(expression: string): CronSchedule {
  const custom = expression.trim();
  // The order of the spreads matters: the fields that were read come last and replace the mode
  // "custom". An empty object leaves it standing.
  return { ...defaults, mode: "custom", custom, ...readFields(custom.split(/\s+/)) };
}

export function describeCronSchedule(expression = ""): string {
  const schedule = parseCronSchedule(expression);
  const { custom, minute, monthDay } = schedule;
  const time = formatTwelveHourTime(schedule.hour, minute);
  switch (schedule.mode) {
    case "minutes":
      return describeMinutes(schedule);
    case "hourly":
      return describeHourly(schedule);
    case "daily":
      return t`Every day at ${time}`;
    case "weekly":
      // All seven days mean the same as daily, so "0 9 * * 0,1,2,3,4,5,6" reads like "0 9 * * *".
      if (schedule.weeklyDays.length === 7) return t`Every day at ${time}`;
      return everyWeek(formatList(namesOf(schedule.weeklyDays)), time);
    case "monthly":
      if (schedule.monthlyMode === "day-of-month") return t`Monthly on day ${monthDay} at ${time}`;
      return describeWeekOfMonth(schedule, time);
    case "custom":
      return custom ? t`Custom schedule: ${custom}` : t`Choose a schedule`;
  }
}

function readFields(fields: string[]): Partial<CronSchedule> {
  const [minutes = "", hours = "", days = "", months, weekdays = ""] = fields;
  // No mode has a field for months, so anything but a star there stays custom, as does a wrong
  // number of fields.
  if (fields.length !== 5 || months !== "*") return {};
  const isEveryDay = days === "*" && weekdays === "*";
  const minuteInterval = parseCronStep(minutes, 59);
  // This comes before the minute is read as a number, since a star or step is none. "* 9 * * *"
  // passes neither check and stays custom, because its hours are not a star.
  if (minuteInterval && hours === "*" && isEveryDay) return { mode: "minutes", minuteInterval };
  const minute = wholeNumber(minutes, 0, 59);
  if (minute === null) return {};
  const hourInterval = parseCronStep(hours, 23);
  // A star counts as step 1, so "30 * * * *" is hourly at minute 30 with interval 1.
  if (hourInterval && isEveryDay) return { mode: "hourly", minute, hourInterval };
  const hour = wholeNumber(hours, 0, 23);
  if (hour === null) return {};
  // When the days can't be read, minute and hour are still kept: "0 9 15 * 1" is custom, with
  // minute 0 and hour 9 ready for another mode.
  return { minute, hour, ...(isEveryDay ? { mode: "daily" } : readDays(days, weekdays)) };
}

function readDays(days: string, weekdays: string): Partial<CronSchedule> {
  if (days !== "*") {
    // A day of the month together with a weekday fits no mode and gives an empty object. Zero
    // can't be mistaken for a missing day, as the range begins at 1.
    const monthDay = weekdays === "*" && wholeNumber(days, 1, 31);
    return monthDay ? { mode: "monthly", monthDay } : {};
  }
  // "1#2" gives weekday "1" and week "2"; "5L" gives "5" and no week, which means the last. Sunday
  // passes the check below because "0" is a non-empty string.
  const [, weekday, week] = /^([0-6])(?:#([1-4])|L)$/.exec(weekdays) ?? [];
  if (weekday) {
    const monthlyWeek = week ? Number(week) : "last";
    return {
      mode: "monthly",
      monthlyMode: "nth-weekday",
      monthlyWeekday: Number(weekday),
      monthlyWeek,
    };
  }
  const listed =
    weekdays === "1-5" ? workdays : weekdays.split(",").map((day) => wholeNumber(day, 0, 6));
  // One unreadable day rejects the whole list, so that no day is dropped unnoticed.
  if (!listed.every((day) => day !== null)) return {};
  return { mode: "weekly", weeklyDays: [...new Set(listed)].sort() };
}

function parseCronStep(field: string, high: number): number | null {
  if (field === "*") return 1;
  return field.startsWith("*/") ? wholeNumber(field.slice(2), 1, high) : null;
}

function wholeNumber(field: string, low: number, high: number): number | null {
  // Number also takes a leading zero, so "05" is 5. A star, a list or a range gives NaN and thus
  // null.
  const value = Number(field);
  return Number.isInteger(value) && value >= low && value <= high ? value : null;
}

function describeMinutes({ minuteInterval }: CronSchedule): string {
  if (minuteInterval === 1) return t`Every minute`;
  if (minuteSteps.includes(minuteInterval)) return t`Every ${minuteInterval} minutes`;
  const minutes = formatList(multiplesBelow(60, minuteInterval).map(String));
  return t({
    message: `Every hour at ${minutes} minutes past`,
    comment: "The minutes are a list, such as: 0, 25, and 50",
  });
}

function describeHourly({ hourInterval, minute }: CronSchedule): string {
  // The same holds for a day: with minute 30, a step of 9 runs at 0:30, 9:30 and 18:30, then again
  // after only six hours. The times are therefore listed.
  if (!hourSteps.includes(hourInterval)) {
    const hours = multiplesBelow(24, hourInterval);
    const time = formatList(hours.map((hour) => formatTwelveHourTime(hour, minute)));
    return t`Every day at ${time}`;
  }
  if (minute === 0) return hourInterval === 1 ? t`Every hour` : t`Every ${hourInterval} hours`;
  return hourInterval === 1
    ? t`Every hour at ${minute} minutes past`
    : t`Every ${hourInterval} hours at ${minute} minutes past`;
}

/** In the order of the reader's week. */
export function namesOf(days: readonly number[]): string[] {
  // The names are looked up by day number, while weekdays() sets the order, so the order of the
  // argument does not matter.
  const names = weekdayNames.long();
  return weekdays()
    .filter((day) => days.includes(day))
    .map((day) => names[day] as string);
}

/** `days` is one or more of them, as a list. */
export function everyWeek(days: string, time: string): string {
  return t({
    message: `Every ${days} at ${time}`,
    comment: "One or more days of the week, in the form that stands alone: Monday and Friday",
  });
}

function describeWeekOfMonth(schedule: CronSchedule, time: string): string {
  const [weekday = ""] = namesOf([schedule.monthlyWeekday]);
  switch (schedule.monthlyWeek) {
    case 1:
      return t`Every first ${weekday} at ${time}`;
    case 2:
      return t`Every second ${weekday} at ${time}`;
    case 3:
      return t`Every third ${weekday} at ${time}`;
    case "last":
      return t`Every last ${weekday} at ${time}`;
    // Week 4 ends up here; the parser yields no other number above 3.
    default:
      return t`Every fourth ${weekday} at ${time}`;
  }
}

function stepsThatHold(length: number): readonly number[] {
  // The multiples of 1 begin with 0, but the remainder by 0 is NaN, so 0 drops out. The length
  // itself is not among them: for 24 the steps are 1, 2, 3, 4, 6, 8 and 12.
  return multiplesBelow(length, 1).filter((step) => length % step === 0);
}

function multiplesBelow(end: number, step: number): number[] {
  // Rounding up counts the start as well: below 60 with step 45 there are two, 0 and 45.
  return Array.from({ length: Math.ceil(end / step) }, (_, index) => index * step);
}
