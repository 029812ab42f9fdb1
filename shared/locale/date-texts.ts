import { t } from "@lingui/core/macro";

/** Kept, since making one costs more than drawing the row that shows the time. */
let clockFormat: Intl.DateTimeFormat | undefined;
let exactClockFormat: Intl.DateTimeFormat | undefined;

export function formatClockTime(time: number | null | undefined): string {
  if (!time) return "";
  clockFormat ??= new Intl.DateTimeFormat(undefined, { hour: "numeric", minute: "2-digit" });
  return clockFormat.format(time);
}

/** "9:41 AM", in every language. */
export function formatTwelveHourTime(hour: number, minute: number): string {
  return `${hour % 12 || 12}:${String(minute).padStart(2, "0")} ${hour < 12 ? "AM" : "PM"}`;
}

/** "09:41:07", always of the same width. */
export function formatExactClockTime(time: number): string {
  exactClockFormat ??= new Intl.DateTimeFormat(undefined, {
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
  });
  return exactClockFormat.format(time);
}

/** "Mar 5, 2026 09:41:07", by the 24-hour clock everywhere. */
export function formatExactMoment(time: number): string {
  const clock = new Date(time).toLocaleTimeString(undefined, { hourCycle: "h23" });
  return `${formatShortDate(time)} ${clock}`;
}

/** "Mar 5, 09:41 AM". */
export function formatRunTime(time: number): string {
  const fields = { month: "short", day: "numeric", hour: "2-digit", minute: "2-digit" } as const;
  return new Date(time).toLocaleString(undefined, fields);
}

/** "Mar 5, 2026, 9:41 AM · America/New York (EST)". */
export function formatMomentWithZone(time: number): string {
  const zone = new Intl.DateTimeFormat(undefined, { timeZoneName: "short" });
  const name = zone.resolvedOptions().timeZone.replaceAll("_", " ");
  const shortName = zone.formatToParts(time).find(({ type }) => type === "timeZoneName")?.value;
  return `${formatShortDate(time)}, ${formatClockTime(time)} · ${name} (${shortName})`;
}

/** "Mar 5, 2026". In the language of the device, unless another is given. */
export function formatShortDate(time: number, locale?: string): string {
  const fields = { month: "short", day: "numeric", year: "numeric" } as const;
  return new Date(time).toLocaleDateString(locale, fields);
}

/** "Today 9:41", "Yesterday 9:41", or the date and the time. */
export function formatRecentDayTime(moment: number, now = Date.now()): string {
  const time = formatClockTime(moment);
  const day = new Date(now);
  const isThatDay = () => day.toDateString() === new Date(moment).toDateString();
  if (isThatDay()) return t`Today ${time}`;
  day.setDate(day.getDate() - 1);
  return isThatDay() ? t`Yesterday ${time}` : `${formatShortDate(moment)} ${time}`;
}
