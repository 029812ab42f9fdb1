import type { SyncDefinition, SyncIntent } from "../../../sync/definitions.ts";

/** The tier of what every device holds; nothing on demand may reach it. */
export const corePriority = 1;
const backgroundOnDemand = 3;

/** How urgent a watch is, for the service and among the queries that wait for the local database. */
export function subscribePriority(
  { id, mode, streams }: SyncDefinition,
  intent: SyncIntent | undefined,
): number {
  const mostUrgent = Math.min(...streams.map(({ priority }) => priority));
  if (mode === "auto") {
    if (!intent) return mostUrgent;
    throw new Error(`Sync intent is only valid for on-demand definition "${id}"`);
  }
  if (!intent) {
    throw new Error(`On-demand sync definition "${id}" requires foreground or background intent`);
  }
  const foreground = Math.max(mostUrgent, corePriority + 1);
  return intent === "foreground" ? foreground : Math.max(foreground + 1, backgroundOnDemand);
}
