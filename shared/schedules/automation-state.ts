import type { SqlRow } from "../sync/engine.ts";

type MaybeRow = SqlRow | null | undefined;

/** Whether an automation goes on without anybody's doing, also while a run of it is under way or asks something. */
export function isOn(automation: SqlRow, agent: MaybeRow): boolean {
  return isSwitchedOn(automation) && takesWork(agent);
}

/** The same, whatever has become of its agent. */
export function isSwitchedOn({ enabled, pause_kind }: SqlRow): boolean {
  return enabled === 1 && pause_kind !== "failures";
}

/** Whether an agent gets work. Its row may come later than what names it. */
export function takesWork(agent: MaybeRow): boolean {
  return agent?.enabled !== 0 && !agent?.deleted_at;
}

/** Whether an automation can run again only at another time. */
export function needsTime({ run_at, schedule_kind }: SqlRow, now: number): boolean {
  return schedule_kind === "once" && Number(run_at) <= now;
}
