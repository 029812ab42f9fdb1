/*
 * Works out from the time of deletion how many days an item has left in the trash, with a label
 * for it.
 */
import { plural, t } from "@lingui/core/macro";
import { trashLastsDays } from "#shared/types/file-changes.ts";

const dayMs = 86_400_000;

export interface TrashCountdown {
  remainingDays: number;
  /** Of its time in the trash, from 0 to 1. */
  passed: number;
  label: string;
}

export function trashCountdown(deletedAt: number, now = Date.now()): TrashCountdown {
  // A day that has begun counts in full: 2.3 days left become 3. Past the term it stays at 0.
  const remainingDays = Math.max(0, Math.ceil(trashLastsDays - (now - deletedAt) / dayMs));
  const label =
    remainingDays === 1
      ? t`Permanently deleted tomorrow`
      : plural(remainingDays, {
          one: "Permanently deleted in # day",
          other: "Permanently deleted in # days",
        });
  return { remainingDays, passed: 1 - remainingDays / trashLastsDays, label };
}
