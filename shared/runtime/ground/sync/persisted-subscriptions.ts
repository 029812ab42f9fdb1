import { syncDefinitionByStream } from "../../../sync/definitions.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { StreamSubscriptionStat } from "../db/db-client.ts";
import { corePriority } from "./subscribe-priority.ts";
import { streamOwnershipKey } from "./sync-keys.ts";

/**
 * The database file keeps subscriptions beyond the page that made them. This drops those that the
 * catalogue does not allow, and those that no window holds or has among its `owned` keys.
 */
export async function dropUnwantedSubscriptions(
  { db, debug }: AppRuntime,
  owned: ReadonlySet<string>,
): Promise<void> {
  const explicit = db.streamSubscriptionStats().filter((stat) => stat.hasExplicitSubscription);
  const drops = explicit.map(async (stat) => {
    const { name: stream, params, priority } = stat;
    const reason = staleReason(stat);
    if (reason) {
      debug.recordTransition("sync-stale-subscription-dropped", {
        stream,
        params,
        priority,
        reason,
      });
      await db.syncStream(stream, params ?? {}).unsubscribeAll();
    } else if (isOrphan(stat, owned)) {
      debug.recordTransition("sync-orphan-on-demand-dropped", { stream, params });
      // Windows that start together: another one may have taken it up since the status was made.
      await db.syncStream(stream, params ?? {}).dropUnlessHeld();
    }
  });
  await Promise.allSettled(drops);
}

function staleReason({ name, priority }: StreamSubscriptionStat): string | null {
  const definition = syncDefinitionByStream(name);
  if (!definition) return "stream-removed";
  if (definition.mode === "auto") return "explicit-on-auto-subscribe";
  return priority !== null && priority <= corePriority ? "on-demand-in-core-tier" : null;
}

function isOrphan(
  { name, params, heldElsewhere }: StreamSubscriptionStat,
  owned: ReadonlySet<string>,
): boolean {
  if (heldElsewhere || !params || Object.keys(params).length === 0) return false;
  return !owned.has(streamOwnershipKey(name, params));
}
