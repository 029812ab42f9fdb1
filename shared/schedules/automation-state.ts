import type { SqlRow } from "../sync/engine.ts";

/** Whether an automation goes on without anybody's doing, also while a run of it is under way or asks something. */
export function isOn({ enabled, pause_kind }: SqlRow): boolean {
  return enabled === 1 && pause_kind !== "failures";
}

/** Whether an automation can run again only at another time. */
export function needsTime({ run_at, schedule_kind }: SqlRow, now: number): boolean {
  return schedule_kind === "once" && Number(run_at) <= now;
}
