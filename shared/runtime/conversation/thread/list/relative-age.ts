import { t } from "@lingui/core/macro";

/** "now", "5m", "3h", "2d" or "6w". */
export function relativeAgeLabel(time: number | null | undefined, now: number): string {
  if (!time) return "";
  const minutes = Math.floor((now - time) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  const weeks = Math.floor(days / 7);
  if (minutes < 1) return t`now`;
  if (hours < 1) return t`${minutes}m`;
  if (days < 1) return t`${hours}h`;
  return weeks < 1 ? t`${days}d` : t`${weeks}w`;
}
