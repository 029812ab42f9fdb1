import { t } from "@lingui/core/macro";

export function formatClockTime(time: number | null | undefined): string {
  if (!time) return "";
  return new Date(time).toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });
}

export function formatShortDate(time: number): string {
  const fields = { month: "short", day: "numeric", year: "numeric" } as const;
  return new Date(time).toLocaleDateString(undefined, fields);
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
