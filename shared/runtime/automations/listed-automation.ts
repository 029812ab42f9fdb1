import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import { formatRelativeAge } from "../../locale/relative-age.ts";
import { formatDayTimeLabel } from "../../locale/twelve-hour-texts.ts";
import { nextRunTime } from "../../schedules/next-run.ts";
import type { SqlRow } from "../../sync/engine.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import { describeCronSchedule } from "./cron-schedule.ts";
import { nextRunLabel } from "./next-run-text.ts";

/** By a cron expression, or once at a set time. */
export type ScheduleKind = "cron" | "once";

export type AutomationRow = SqlRow & {
  id: string;
  name: string | null;
  schedule_kind: ScheduleKind | null;
  schedule: string | null;
  run_at: number | null;
  schedule_timezone: string | null;
  enabled: number | null;
  /** Null for the space's assistant. */
  agent_id: string | null;
  config: string | null;
  paused_at: number | null;
  last_run_at: number | null;
  last_error: string | null;
};

/**
 * An automation of the open space, and the same object for as long as it is one. Its texts are made as they are
 * read, so an `observer` reads them, and only those that it shows.
 */
export class ListedAutomation {
  constructor(
    readonly id: string,
    private readonly panel: AutomationPanel,
  ) {}

  /** Undefined once it is deleted. */
  @computed get row(): AutomationRow | undefined {
    return this.panel.rowsById.get(this.id);
  }

  get name(): string {
    return this.row?.name ?? "";
  }

  get isEnabled(): boolean {
    return this.row?.enabled === 1;
  }

  get scheduleLabel(): string {
    const { schedule, schedule_kind, run_at } = this.row ?? {};
    if (schedule_kind !== "once") return describeCronSchedule(schedule ?? "");
    return run_at ? formatDayTimeLabel(run_at) : t`One-off`;
  }

  /** When it runs next, or that it no longer does, and what became of the last run. */
  statusLabel(now: number): string {
    if (!this.isEnabled) return t`Disabled`;
    return [this.nextRunLabel(now), this.lastRunLabel(now)].filter(Boolean).join(" · ");
  }

  /** The label of a one-off already says it. */
  private nextRunLabel(now: number): string | null {
    const { paused_at, schedule, schedule_kind, schedule_timezone } = this.row ?? {};
    if (paused_at) return t`Paused`;
    if (schedule_kind === "once") return null;
    const time = nextRunTime(schedule ?? "", now, schedule_timezone);
    return time === null ? null : nextRunLabel(time, now);
  }

  private lastRunLabel(now: number): string {
    const { last_error, last_run_at } = this.row ?? {};
    if (!last_run_at) return t`No runs yet`;
    const age = formatRelativeAge(last_run_at, now);
    return `${t`Last run ${age}`} · ${last_error ? t`Failed` : t`Completed`}`;
  }
}
