/*
 * Groups waiting changes by the label of their table and returns each label with its count.
 */
import type { PendingChange } from "#shared/runtime/session/boot/sync-status-store.ts";
import { syncTableLabel } from "../../components/tree/computer/sync-table-label.ts";
import type { PendingKind } from "../../overlay/computers/sync-pending.tsx";

/** How many changes of each kind wait for their upload, the most first. */
export function pendingKinds(changes: readonly PendingChange[]): PendingKind[] {
  const counts = new Map<string, number>();
  for (const { table } of changes) {
    const label = syncTableLabel(table);
    // Counting goes by label, so tables that share one are added together.
    counts.set(label, (counts.get(label) ?? 0) + 1);
  }
  const kinds = Array.from(counts, ([label, count]) => ({ label, count }));
  // The sort is stable and a Map keeps insertion order, so ties stay in the order of their first
  // change.
  return kinds.sort((one, other) => other.count - one.count);
}
