import { t } from "@lingui/core/macro";
import { isRecord, textOf } from "../../../json.ts";

/** One time that a process has run, or runs, because something has triggered it. */
export interface ProcessRun {
  id: string;
  /** "success", "error", "running", "interrupted" or a word that is new here. */
  status: string;
  startedAt: number;
  /** In milliseconds; 0 while it runs. */
  duration: number;
  triggeredBy: string;
  computerId: string | null;
}

export function readProcessRuns(answer: readonly unknown[]): ProcessRun[] {
  return answer.filter(isRecord).map((run) => ({
    id: textOf(run.id) ?? "",
    status: textOf(run.status) ?? "",
    startedAt: Number(run.startedAt) || 0,
    duration: Number(run.duration) || 0,
    triggeredBy: textOf(run.triggeredBy)?.toLowerCase() ?? "",
    computerId: textOf(run.computerId) ?? null,
  }));
}

export function runStatusText(status: string): string {
  switch (status) {
    case "success":
      return t`Success`;
    case "error":
      return t`Failed`;
    case "running":
      return t`In progress`;
    case "interrupted":
      return t`Interrupted`;
    default:
      return status;
  }
}

export function runTriggerText({ triggeredBy }: ProcessRun): string {
  switch (triggeredBy) {
    case "cron":
    case "schedule":
      return t`Schedule`;
    case "webhook":
      return t`Webhook`;
    case "manual":
      return t`Manual`;
    default:
      return triggeredBy || "-";
  }
}
