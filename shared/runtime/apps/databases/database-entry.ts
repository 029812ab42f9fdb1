/*
 * Turns the row of a database into what a view shows: the name of its provider, the state of
 * realtime sync with the action that fits it, and the days left until deletion. The state of sync
 * lies in the JSON text of the row, which `providerConfig` reads. The current time is passed in,
 * so nothing here looks at a clock.
 */
import { t } from "@lingui/core/macro";
import { parseRecord } from "../../../json.ts";

/** A row of `databases`. */
export type DatabaseRow = {
  id: string;
  name: string;
  /** "neon" for Postgres. */
  provider: string;
  provider_config: string | null;
  status: "active" | "unavailable" | null;
  status_detail: string | null;
  /** Set while the database can still be restored. */
  deleted_at: number | null;
  /**
   * In milliseconds, like the `now` that the countdown takes from it.
   */
  delete_permanently_after: number | null;
  created_at: number;
};

interface DatabaseProviderConfig {
  /** The secrets that hold the addresses. */
  secretIds?: { dbUri?: string; directDbUri?: string };
  /** Absent while realtime sync is off. */
  sync?: { status?: string; error?: string; url?: string };
}

export type RealtimeSyncAction = "enable" | "disable" | "retry";

export interface RealtimeSyncDisplay {
  label: string;
  tone: "muted" | "success" | "warning" | "danger";
  url?: string;
  error?: string;
  action?: RealtimeSyncAction;
  actionLabel?: string;
}

const dayMs = 86_400_000;

/** Of a text that can't be read, nothing. */
export function providerConfig({ provider_config }: DatabaseRow): DatabaseProviderConfig {
  return parseRecord(provider_config) ?? {};
}

export function providerLabel({ provider }: DatabaseRow): string {
  // A provider without a name of its own here shows as it is stored.
  return provider === "neon" ? "Postgres" : provider;
}

export function realtimeSyncDisplay(row: DatabaseRow): RealtimeSyncDisplay {
  // No config, an unreadable one and one without `sync` all end as an undefined status, which
  // shows as disabled.
  const { status, url, error } = providerConfig(row).sync ?? {};
  switch (status) {
    case undefined:
    case "":
      return {
        label: t`Disabled`,
        tone: "muted",
        action: "enable",
        actionLabel: t`Enable realtime sync`,
      };
    case "pending":
    case "deploying":
      // Offers no action, so nothing can be started while enabling is under way.
      return { label: t`Enabling…`, tone: "warning" };
    case "ready":
      return {
        label: t`Enabled`,
        tone: "success",
        url,
        action: "disable",
        actionLabel: t`Disable realtime sync`,
      };
    // A status that is not named above also counts as an error and can be retried.
    default:
      return {
        label: t`Error`,
        tone: "danger",
        error,
        action: "retry",
        actionLabel: t`Retry realtime sync`,
      };
  }
}

/** Follows the time that the service has set. */
export function deletionCountdownLabel(row: DatabaseRow, now: number): string {
  // Without a set time this is 0 - now, which is negative and reads as "soon".
  const remaining = (row.delete_permanently_after ?? 0) - now;
  if (row.deleted_at === null || remaining <= 0) return t`Deleting soon`;
  // Rounds up: 25 hours are 90,000,000 ms, about 1.04 days, and show as 2 days; the last minute
  // still shows as 1.
  const days = Math.ceil(remaining / dayMs);
  return days === 1 ? t`Deleting in 1 day` : t`Deleting in ${days} days`;
}
