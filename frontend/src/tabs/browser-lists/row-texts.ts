/*
 * Turns the raw numbers of downloads and visits into short localized texts. A total of 0 bytes
 * stands for an unknown size throughout, and leaves its part of the text empty.
 */
import { t } from "@lingui/core/macro";
import { dateFormat, formatClockTime, formatMonthDay } from "#shared/locale/date-texts.ts";
import { formatPercent, formatSize } from "#shared/locale/number-texts.ts";
import type { BrowserDownload } from "#shared/runtime/browser/downloads/browser-download.ts";

type DownloadProgress = Pick<BrowserDownload, "receivedBytes" | "totalBytes">;

const startTime = dateFormat({ hour: "2-digit", minute: "2-digit" });

/** 0 while the site has not told how much there is. */
export function percentOf({ receivedBytes, totalBytes }: DownloadProgress): number {
  // 1536 of 4096 bytes is 37.5, which rounds to 38. The check also keeps a total of 0 out of the
  // division.
  return totalBytes > 0 ? Math.round((receivedBytes / totalBytes) * 100) : 0;
}

export function downloadStatus(
  download: DownloadProgress & Pick<BrowserDownload, "startedAt" | "state">,
): string {
  const { receivedBytes, startedAt, state, totalBytes } = download;
  const total = totalBytes > 0 ? formatSize(totalBytes) : "";
  if (state === "cancelled") return t`Cancelled`;
  if (state === "interrupted") return t`Interrupted`;
  if (state === "in_progress") {
    // An unknown total makes this an empty string, so the received bytes are left out too.
    const amount = total && `${formatSize(receivedBytes)} / ${total}`;
    return `${formatPercent(percentOf(download))} — ${amount}`;
  }
  // Reached by a state that none of the checks above has caught, such as a completed download.
  return `${total} · ${startTime(startedAt)}`;
}

/** The time on the same day, else the day. */
export function lastSeenText(moment: number, now = Date.now()): string {
  // Compares local calendar dates, not a span of 24 hours: a visit at 23:59 shows its day two
  // minutes later.
  const isToday = new Date(moment).toDateString() === new Date(now).toDateString();
  return isToday ? formatClockTime(moment) : formatMonthDay(moment);
}
