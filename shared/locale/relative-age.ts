import { t } from "@lingui/core/macro";
import { formatHours, formatMinutes, shortestStyle, unitFormat, withUnit } from "./durations.ts";
import { byLanguage } from "./page-language.ts";

const minuteMs = 60_000;
const hourMs = 60 * minuteMs;
const dayMs = 24 * hourMs;

const units = [
  ["week", 7 * dayMs, unitFormat("week")],
  ["day", dayMs, unitFormat("day")],
  ["hour", hourMs, formatHours],
  ["minute", minuteMs, formatMinutes],
] as const;
const unitsToDays = units.slice(1);

const agoFormat = byLanguage(
  (locale) => new Intl.RelativeTimeFormat(locale, { style: shortestStyle() }),
);

/** "5m ago", in minutes, hours or days. What is still to come is "Just now". */
export function formatRelativeAge(moment: number, now = Date.now()): string {
  return agoText(now - moment, unitsToDays) ?? t`Just now`;
}

/** "just now", "5m ago" or "6w ago"; nothing for a moment that is not known. */
export function formatAgeToWeeks(moment: number, now: number): string {
  if (!moment) return "";
  return agoText(now - moment, units) ?? t`just now`;
}

/** "now", "5m", "3h", "2d" or "6w". */
export function relativeAgeLabel(time: number | null | undefined, now: number): string {
  if (!time) return "";
  const found = units.find((unit) => now - time >= unit[1]);
  return found ? found[2](Math.floor((now - time) / found[1])) : t`now`;
}

/** In the largest unit that the age fills; nothing below a minute. */
function agoText(age: number, among: readonly (typeof units)[number][]): string | undefined {
  const found = among.find((unit) => age >= unit[1]);
  return found && withUnit(agoFormat().format(-Math.floor(age / found[1]), found[0]));
}
