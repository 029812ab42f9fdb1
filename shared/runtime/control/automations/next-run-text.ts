/*
 * Words the time until a run, more loosely the further off it is: under a minute, a duration below
 * six hours, then a clock time with today, tomorrow or a date.
 */
import { t } from "@lingui/core/macro";
import { formatMonthDay } from "../../../locale/date-texts.ts";
import { formatHours, formatMinutes } from "../../../locale/durations.ts";
import { speaksEnglish } from "../../../locale/page-language.ts";
import { daysBetween, twelveHourTimeOf } from "../../../locale/twelve-hour-texts.ts";

const minuteMs = 60_000;
/** What comes sooner is told by how long it takes, else by the time of day. */
const nearHours = 6;

export function nextRunLabel(moment: number, now: number): string {
  // A moment that has already passed gives a negative difference and lands here too.
  if (moment - now < minuteMs) {
    const minute = formatMinutes(1);
    return t`Next run in less than ${minute}`;
  }
  // Rounding comes before the split into hours, so 239.7 minutes become 240 and read "4h", not "3h
  // 60m".
  const minutes = Math.round((moment - now) / minuteMs);
  if (minutes < nearHours * 60) {
    const duration = durationText(minutes);
    return t`Next run in ${duration}`;
  }
  const time = twelveHourTimeOf(moment);
  const days = daysBetween(now, moment);
  if (days === 0) return t`Next run today at ${time}`;
  if (days === 1) return t`Next run tomorrow at ${time}`;
  const day = formatMonthDay(moment);
  const date = speaksEnglish() ? day.toLowerCase() : day;
  return t`Next run ${date} at ${time}`;
}

function durationText(allMinutes: number): string {
  const [hours, minutes] = [Math.floor(allMinutes / 60), allMinutes % 60];
  // A part that is zero becomes false and is filtered out: 120 gives the hours alone.
  return [hours > 0 && formatHours(hours), minutes > 0 && formatMinutes(minutes)]
    .filter(Boolean)
    .join(" ");
}
