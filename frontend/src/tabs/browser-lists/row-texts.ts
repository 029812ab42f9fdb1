import { t } from "@lingui/core/macro";
import { formatClockTime } from "#shared/locale/date-texts.ts";
import type { BrowserDownload } from "#shared/runtime/browser/downloads/browser-download.ts";
import { sizeText } from "../../overlay/drive/size-text.ts";

type DownloadProgress = Pick<BrowserDownload, "receivedBytes" | "totalBytes">;

/** 0 while the site has not told how much there is. */
export function percentOf({ receivedBytes, totalBytes }: DownloadProgress): number {
  return totalBytes > 0 ? Math.round((receivedBytes / totalBytes) * 100) : 0;
}

export function downloadStatus(
  download: DownloadProgress & Pick<BrowserDownload, "startedAt" | "state">,
): string {
  const { receivedBytes, startedAt, state, totalBytes } = download;
  const total = totalBytes > 0 ? sizeText(totalBytes) : "";
  if (state === "cancelled") return t`Cancelled`;
  if (state === "interrupted") return t`Interrupted`;
  if (state === "in_progress") {
    const amount = total && `${sizeText(receivedBytes)} / ${total}`;
    return `${percentOf(download)}% — ${amount}`;
  }
  const clock = { hour: "2-digit", minute: "2-digit" } as const;
  return `${total} · ${new Date(startedAt).toLocaleTimeString(undefined, clock)}`;
}

/** The time on the same day, else the day. */
export function lastSeenText(moment: number, now = Date.now()): string {
  const day = new Date(moment);
  if (day.toDateString() === new Date(now).toDateString()) return formatClockTime(moment);
  return day.toLocaleDateString(undefined, { month: "short", day: "numeric" });
}
