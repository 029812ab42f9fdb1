import { t } from "@lingui/core/macro";
import { formatComingDayTime } from "../../../locale/twelve-hour-texts.ts";

const MINUTE_MS = 60_000;
/** What comes sooner is told by how long it takes, else by the time of day. */
const NEAR_HOURS = 6;

function nextRunText(time: number, now: number): string {
  if (time - now < MINUTE_MS) return t`In less than 1m`;
  const minutes = Math.round((time - now) / MINUTE_MS);
  if (minutes < 60) return t`In ${minutes}m`;
  const hours = Math.floor(minutes / 60);
  if (hours >= NEAR_HOURS) return formatComingDayTime(time, now);
  const remainingMinutes = minutes % 60;
  return remainingMinutes > 0 ? t`In ${hours}h ${remainingMinutes}m` : t`In ${hours}h`;
}

export function nextRunLabel(time: number, now: number): string {
  const text = nextRunText(time, now);
  const moment = text.charAt(0).toLowerCase() + text.slice(1);
  return t`Next run ${moment}`;
}
