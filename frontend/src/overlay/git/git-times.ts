/*
 * Puts times in milliseconds into words, either as a date or as the distance from now.
 */
import { t } from "@lingui/core/macro";
import { dateFormat } from "#shared/locale/date-texts.ts";
import { byLanguage } from "#shared/locale/page-language.ts";

const dayMs = 86_400_000;

/** Each unit serves until the next begins. */
const units = [
  ["second", 1000],
  ["minute", 60_000],
  ["hour", 3_600_000],
  ["day", dayMs],
  ["month", 30 * dayMs],
  ["year", 365 * dayMs],
] as const;

const clock = { hour: "numeric", minute: "2-digit" } as const;
const shortFormat = dateFormat({ month: "short", day: "numeric", ...clock });
const relativeFormat = byLanguage(
  (locale) => new Intl.RelativeTimeFormat(locale, { numeric: "auto" }),
);

export const formatFullDate = dateFormat({
  month: "long",
  day: "numeric",
  year: "numeric",
  ...clock,
});

export function formatLastChecked(time: number | undefined): string {
  // A time of 0 counts as never, just like undefined.
  if (!time) return t`Last checked never`;
  const moment = shortFormat(time);
  return t`Last checked ${moment}`;
}

/** "5 minutes ago", "yesterday". */
export function formatRelativeTime(time: number, now = Date.now()): string {
  // Negative for the past, which is the sign that Intl.RelativeTimeFormat expects.
  const distance = time - now;
  // Takes the largest unit that fits: 90 minutes exceeds an hour but not a day, so hours. The list
  // must stay in rising order for this. Below one second nothing fits, and seconds serve.
  const unit = units.findLast(([, ms]) => Math.abs(distance) >= ms) ?? units[0];
  return relativeFormat().format(Math.round(distance / unit[1]), unit[0]);
}
