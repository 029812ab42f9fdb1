import { t } from "@lingui/core/macro";
import { byLanguage, speaksEnglish } from "./page-language.ts";

type DateFields = Intl.DateTimeFormatOptions;

const monthDay = { month: "short", day: "numeric" } as const;

/** Writes moments with these fields in the page's language, by the clock of the device's time zone. */
export function dateFormat(fields: DateFields): (moment: number | Date) => string {
  const format = byLanguage((locale) => new Intl.DateTimeFormat(locale, fields), zoneOffset);
  return (moment) => format().format(moment);
}

/** A device that travels gets the time of the place. */
function zoneOffset(): number {
  return new Date().getTimezoneOffset();
}

const clockFormat = dateFormat({ timeStyle: "short" });

export function formatClockTime(time: number | null | undefined): string {
  return time ? clockFormat(time) : "";
}

/** "9:41 AM" in English, and by the clock of the language in others. */
export function formatTwelveHourTime(hour: number, minute: number): string {
  if (!speaksEnglish()) return clockFormat(new Date(2000, 0, 1, hour, minute));
  return `${hour % 12 || 12}:${String(minute).padStart(2, "0")} ${hour < 12 ? "AM" : "PM"}`;
}

/** "09:41:07", always of the same width. */
export const formatExactClockTime = dateFormat({
  hour: "2-digit",
  minute: "2-digit",
  second: "2-digit",
});

const dayClockFormat = dateFormat({
  hour: "numeric",
  minute: "numeric",
  second: "numeric",
  hourCycle: "h23",
});

/** "Mar 5, 2026 09:41:07", by the 24-hour clock everywhere. */
export function formatExactMoment(time: number): string {
  return `${formatShortDate(time)} ${dayClockFormat(time)}`;
}

/** "Mar 5, 09:41 AM". */
export const formatRunTime = dateFormat({ ...monthDay, hour: "2-digit", minute: "2-digit" });

const zoneFormat = byLanguage(
  (locale) => new Intl.DateTimeFormat(locale, { timeZoneName: "short" }),
  zoneOffset,
);

/** "Mar 5, 2026, 9:41 AM · America/New York (EST)". */
export function formatMomentWithZone(time: number): string {
  const zone = zoneFormat();
  const name = zone.resolvedOptions().timeZone.replaceAll("_", " ");
  const shortName = zone.formatToParts(time).find(({ type }) => type === "timeZoneName")?.value;
  return `${formatShortDate(time)}, ${formatClockTime(time)} · ${name} (${shortName})`;
}

/** "Mar 5, 2026". */
export const formatShortDate = dateFormat({ ...monthDay, year: "numeric" });

/** "Mar 5". */
export const formatMonthDay = dateFormat(monthDay);

/** "Today 9:41", "Yesterday 9:41", or the date and the time. */
export function formatRecentDayTime(moment: number, now = Date.now()): string {
  const time = formatClockTime(moment);
  const day = new Date(now);
  const isThatDay = () => day.toDateString() === new Date(moment).toDateString();
  if (isThatDay()) return t`Today ${time}`;
  day.setDate(day.getDate() - 1);
  return isThatDay() ? t`Yesterday ${time}` : `${formatShortDate(moment)} ${time}`;
}
