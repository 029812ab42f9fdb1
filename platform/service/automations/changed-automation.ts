import { needsTime } from "#shared/schedules/automation-state.ts";
import type { SqlRow } from "#shared/sync/engine.ts";

/** What a run does, and when. */
const decisiveColumns = [
  "agent_id",
  "config",
  "run_at",
  "schedule",
  "schedule_kind",
  "schedule_timezone",
];

interface Change {
  userId: string;
  before: SqlRow;
  after: SqlRow;
  now: number;
}

/** The row of an automation that somebody has changed. It runs as whoever has decided last what it does. */
export function changedAutomation({ userId, before, after, now }: Change): SqlRow {
  const changes = (column: string) => (after[column] ?? null) !== (before[column] ?? null);
  const row = decisiveColumns.some(changes) ? { ...after, user_id: userId } : after;
  if (needsTime(row, now) && !changes("run_at")) {
    // Nobody who switches it on expects it to run at this very moment.
    return { ...row, enabled: before.enabled === 1 ? (row.enabled ?? null) : 0 };
  }
  // Whoever changes one that has failed too often wants it to run again.
  const isRevived = row.pause_kind === "failures";
  return isRevived ? { ...row, consecutive_failures: 0, paused_at: null, pause_kind: null } : row;
}
