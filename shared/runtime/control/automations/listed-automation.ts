import { plural, t } from "@lingui/core/macro";
import { computed } from "mobx";
import { formatRelativeAge } from "../../../locale/relative-age.ts";
import { isSwitchedOn } from "../../../schedules/automation-state.ts";
import { nextRunTime } from "../../../schedules/next-run.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import type { AutomationPanel } from "./automation-panel.ts";
import { nextRunLabel } from "./next-run-text.ts";
import { scheduleLabel } from "./schedule-label.ts";

/** By a cron expression, or once at a set time. */
export type ScheduleKind = "cron" | "once";

export type AutomationRow = SqlRow & {
  id: string;
  /** Runs are messages of this user, in their conversation. */
  user_id: string | null;
  name: string | null;
  schedule_kind: ScheduleKind | null;
  schedule: string | null;
  run_at: number | null;
  schedule_timezone: string | null;
  enabled: number | null;
  /** Null for the space's assistant. */
  agent_id: string | null;
  config: string | null;
  consecutive_failures: number | null;
  /** Why it does not go on: it has failed too often, or the agent has asked. */
  pause_kind: "failures" | "question" | null;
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

  /** Whether it goes on without anybody's doing, once its agent does. */
  get isEnabled(): boolean {
    return isSwitchedOn(this.row ?? {});
  }

  /** Its run waits for an answer of this user. */
  get isAsking(): boolean {
    const { pause_kind, user_id } = this.row ?? {};
    return pause_kind === "question" && user_id === this.panel.userId;
  }

  /** Nothing runs for somebody who has left the space. */
  get isAbandoned(): boolean {
    const { members } = this.panel;
    return members.size > 0 && !members.has(this.row?.user_id ?? "");
  }

  get scheduleLabel(): string {
    return scheduleLabel(this.row ?? {});
  }

  /** Whose it is, when it runs next or why it does not, and what became of the last run. */
  statusLabel(now: number): string {
    return [this.ownerLabel, this.nextRunLabel(now), this.lastRunLabel(now)]
      .filter(Boolean)
      .join(" · ");
  }

  private get ownerLabel(): string | null {
    if (this.isAbandoned) return t`Its owner has left the space`;
    const { members, userId } = this.panel;
    if (members.size < 2) return null;
    const ownerId = this.row?.user_id ?? "";
    if (ownerId === userId) return t`Yours`;
    const owner = members.get(ownerId);
    return owner ? t`Owner: ${owner}` : t`Owner: another member`;
  }

  /** The label of a one-off already says it. */
  private nextRunLabel(now: number): string | null {
    const { consecutive_failures, enabled, pause_kind, schedule, schedule_kind } = this.row ?? {};
    if (enabled !== 1) return t`Disabled`;
    if (this.row && !this.panel.takesWork(this.row)) return t`Its teammate is switched off`;
    if (pause_kind === "question") return t`Waits for an answer`;
    if (pause_kind === "failures") {
      if (schedule_kind === "once") return t`Needs a new time`;
      return plural(consecutive_failures ?? 0, {
        one: "Paused after # failure",
        other: "Paused after # failures",
      });
    }
    if (schedule_kind === "once" || !this.isEnabled || this.isAbandoned) return null;
    const time = nextRunTime(schedule ?? "", now, this.row?.schedule_timezone);
    return time === null ? null : nextRunLabel(time, now);
  }

  private lastRunLabel(now: number): string | null {
    const { enabled, last_error, last_run_at, pause_kind } = this.row ?? {};
    if (!last_run_at) return enabled === 1 && !pause_kind ? t`No runs yet` : null;
    const age = formatRelativeAge(last_run_at, now);
    return `${t`Last run ${age}`} · ${last_error ? t`Failed: ${last_error}` : t`Completed`}`;
  }
}
