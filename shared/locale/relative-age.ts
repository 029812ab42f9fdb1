import { t } from "@lingui/core/macro";

const MINUTE_MS = 60_000;

/** "5m ago", in minutes, hours or days. What is still to come is "Just now". */
export function formatRelativeAge(moment: number, now = Date.now()): string {
  const mins = Math.floor((now - moment) / MINUTE_MS);
  if (mins < 1) return t`Just now`;
  if (mins < 60) return t`${mins}m ago`;
  const hrs = Math.floor(mins / 60);
  if (hrs < 24) return t`${hrs}h ago`;
  const days = Math.floor(hrs / 24);
  return t`${days}d ago`;
}
