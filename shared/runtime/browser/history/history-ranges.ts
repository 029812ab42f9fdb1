import type { MessageDescriptor } from "@lingui/core";
import { msg } from "@lingui/core/macro";

export type HistoryRange = "hour" | "today" | "week" | "all";

/** In milliseconds; without bounds it is all of the history. */
export interface HistorySpan {
  from?: number;
  to?: number;
}

const hourMs = 3_600_000;

/** The parts of the browsing history that can be cleared, as they are offered. */
export const HISTORY_CLEAR_RANGES: readonly { key: HistoryRange; label: MessageDescriptor }[] = [
  { key: "hour", label: msg`Last hour` },
  { key: "today", label: msg`Today` },
  { key: "week", label: msg`Last 7 days` },
  { key: "all", label: msg`All time` },
];

export function historyClearRange(range: HistoryRange, now: number): HistorySpan {
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  switch (range) {
    case "hour":
      return { from: now - hourMs, to: now };
    case "today":
      return { from: midnight, to: now };
    case "week":
      return { from: midnight - 6 * 24 * hourMs, to: now };
    case "all":
      return {};
  }
}
