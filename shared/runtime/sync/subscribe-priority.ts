import type { SyncDefinition, SyncIntent } from "../../sync/definitions.ts";

/** The tier of what every device holds; nothing on demand may reach it. */
const core = 1;
const backgroundOnDemand = 3;

/** How urgent a watch is for the service; null for a definition without streams. */
export function subscribePriority(
  { id, mode, streams }: SyncDefinition,
  intent: SyncIntent | undefined,
): number | null {
  if (mode === "auto") {
    if (!intent) return streams[0]?.priority ?? null;
    throw new Error(`Sync intent is only valid for on-demand definition "${id}"`);
  }
  if (!intent) {
    throw new Error(`On-demand sync definition "${id}" requires foreground or background intent`);
  }
  const mostUrgent = Math.min(...streams.map(({ priority }) => priority));
  const foreground = Math.max(mostUrgent, core + 1);
  return intent === "foreground" ? foreground : Math.max(foreground + 1, backgroundOnDemand);
}
