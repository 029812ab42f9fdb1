/*
 * Turns a file's status into a label, a mark and the mark's color.
 */
import { t } from "@lingui/core/macro";

// A status is the letters of `git status`, without blanks: "M", "??", "AM".

const isNew = (status: string) => status === "??" || status.includes("A");

/**
 * The first match wins, so "AM" reads as Modified. A status with none of these letters is shown as
 * it is.
 */
export function fileStatusLabel(status: string): string {
  if (status.includes("M")) return t`Modified`;
  if (isNew(status)) return t`New`;
  if (status.includes("D")) return t`Deleted`;
  return status.includes("R") ? t`Renamed` : status;
}

export type StatusMark = "minus" | "plus" | "dot";

/**
 * Deletion is asked first: "AD" gives minus, not plus.
 */
export function fileStatusMark(status: string): StatusMark {
  if (status.includes("D")) return "minus";
  return isNew(status) ? "plus" : "dot";
}

export const markColors: Record<StatusMark, string> = {
  minus: "var(--error)",
  plus: "var(--success)",
  dot: "var(--warning)",
};
