import { t } from "@lingui/core/macro";
import { formatMonthDay } from "../../../locale/date-texts.ts";
import { speaksEnglish } from "../../../locale/page-language.ts";
import { daysBetween, twelveHourTimeOf } from "../../../locale/twelve-hour-texts.ts";

const MINUTE_MS = 60_000;
/** What comes sooner is told by how long it takes, else by the time of day. */
const NEAR_HOURS = 6;

export function nextRunLabel(moment: number, now: number): string {
  if (moment - now < MINUTE_MS) return t`Next run in less than 1m`;
  const allMinutes = Math.round((moment - now) / MINUTE_MS);
  const [hours, minutes] = [Math.floor(allMinutes / 60), allMinutes % 60];
  if (hours === 0) return t`Next run in ${minutes}m`;
  if (hours < NEAR_HOURS) {
    return minutes > 0 ? t`Next run in ${hours}h ${minutes}m` : t`Next run in ${hours}h`;
  }
  const time = twelveHourTimeOf(moment);
  const days = daysBetween(now, moment);
  if (days === 0) return t`Next run today at ${time}`;
  if (days === 1) return t`Next run tomorrow at ${time}`;
  const day = formatMonthDay(moment);
  const date = speaksEnglish() ? day.toLowerCase() : day;
  return t`Next run ${date} at ${time}`;
}
