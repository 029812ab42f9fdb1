import { t } from "@lingui/core/macro";
import { formatTwelveHourTime } from "./date-texts.ts";

/** "Today at 9:41 AM", "Yesterday at 9:41 AM" or "Mar 5, 2026 at 9:41 AM". */
export function formatDayTimeLabel(moment: number, now = Date.now()): string {
  const time = twelveHourTimeOf(moment);
  const days = daysBetween(now, moment);
  if (days === 0) return t`Today at ${time}`;
  if (days === -1) return t`Yesterday at ${time}`;
  const date = formatUsDate(moment, { year: "numeric" });
  return t`${date} at ${time}`;
}

/** "Today at 9:41 AM", "Tomorrow at 9:41 AM" or "Mar 5 at 9:41 AM". */
export function formatComingDayTime(moment: number, now = Date.now()): string {
  const time = twelveHourTimeOf(moment);
  const days = daysBetween(now, moment);
  if (days === 0) return t`Today at ${time}`;
  if (days === 1) return t`Tomorrow at ${time}`;
  const date = formatUsDate(moment);
  return t`${date} at ${time}`;
}

function twelveHourTimeOf(moment: number): string {
  const date = new Date(moment);
  return formatTwelveHourTime(date.getHours(), date.getMinutes());
}

function formatUsDate(moment: number, fields: Intl.DateTimeFormatOptions = {}): string {
  return new Date(moment).toLocaleDateString("en-US", {
    month: "short",
    day: "numeric",
    ...fields,
  });
}

/** Of the calendar: from late in the evening to early in the morning it is one. */
function daysBetween(from: number, to: number): number {
  const [first, last] = [from, to].map((moment) => new Date(moment).setHours(12, 0, 0, 0));
  return Math.round((Number(last) - Number(first)) / 86_400_000);
}
