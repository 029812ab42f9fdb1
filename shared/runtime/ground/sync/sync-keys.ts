import type { SyncScope } from "../../../sync/definitions.ts";
import type { StreamParams } from "../../../sync/engine.ts";

/** Watches with the same key share their subscriptions. */
export function syncCacheKey(scope: SyncScope, definitionId: string, params: StreamParams): string {
  return `${scope.type}:${scope.id}/${definitionId}/${canonical(params)}`;
}

/** Names a subscription to the other windows. */
export function streamOwnershipKey(stream: string, params: StreamParams): string {
  return `${stream}:${canonical(params)}`;
}

function canonical(params: StreamParams): string {
  const entries = Object.entries(params).sort(([a], [b]) => a.localeCompare(b));
  return JSON.stringify(Object.fromEntries(entries));
}
