import { t } from "@lingui/core/macro";
import { i18n } from "#shared/locale/i18n.ts";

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

export function formatLastChecked(time: number | undefined): string {
  if (!time) return t`Last checked never`;
  const moment = new Date(time).toLocaleString(undefined, {
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });
  return t`Last checked ${moment}`;
}

/** "5 minutes ago", "yesterday". */
export function formatRelativeTime(time: number, now = Date.now()): string {
  const distance = time - now;
  const unit = units.findLast(([, ms]) => Math.abs(distance) >= ms) ?? units[0];
  const words = new Intl.RelativeTimeFormat(i18n.locale, { numeric: "auto" });
  return words.format(Math.round(distance / unit[1]), unit[0]);
}

export function formatFullDate(time: number): string {
  return new Date(time).toLocaleString(undefined, {
    month: "long",
    day: "numeric",
    year: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });
}
