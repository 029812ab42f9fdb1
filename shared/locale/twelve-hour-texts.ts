import { t } from "@lingui/core/macro";
import { formatShortDate, formatTwelveHourTime } from "./date-texts.ts";

/** "Today at 9:41 AM", "Yesterday at 9:41 AM" or "Mar 5, 2026 at 9:41 AM". */
export function formatDayTimeLabel(moment: number, now = Date.now()): string {
  const time = twelveHourTimeOf(moment);
  const days = daysBetween(now, moment);
  if (days === 0) return t`Today at ${time}`;
  if (days === -1) return t`Yesterday at ${time}`;
  const date = formatShortDate(moment);
  return t`${date} at ${time}`;
}

export function twelveHourTimeOf(moment: number): string {
  const date = new Date(moment);
  return formatTwelveHourTime(date.getHours(), date.getMinutes());
}

/** Of the calendar: from late in the evening to early in the morning it is one. */
export function daysBetween(from: number, to: number): number {
  const [first, last] = [from, to].map((moment) => new Date(moment).setHours(12, 0, 0, 0));
  return Math.round((Number(last) - Number(first)) / 86_400_000);
}
