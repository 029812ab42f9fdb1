import { msg, t } from "@lingui/core/macro";
import { ownValue, recordOf } from "../../../../json.ts";
import { translate } from "../../../../locale/i18n.ts";
import { sentenceCase, trimmedText } from "../../../../tools/label-text.ts";
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import { describeCronSchedule } from "../../../control/automations/cron-schedule.ts";
import { isRunningToolCall, type ToolCallSegment } from "../../thread/records/segments.ts";

export interface AutomationCard {
  action: "create" | "update" | "run";
  title: string;
  subtitle: string;
  rows: { label: string; value: string; leadsToThread?: boolean }[];
  isRunning: boolean;
  isError: boolean;
  /** The thread of a run. */
  targetThreadId?: string;
  targetAutomationId?: string;
  isClickable: boolean;
}

const TITLES = {
  create: {
    running: msg`Creating automation...`,
    failed: msg`Failed to create automation`,
    done: msg`Created automation`,
  },
  update: {
    running: msg`Editing automation...`,
    failed: msg`Failed to edit automation`,
    done: msg`Edited automation`,
  },
  run: {
    running: msg`Running automation...`,
    failed: msg`Failed to run automation`,
    done: msg`Ran automation`,
  },
};

const OUTCOMES = {
  success: msg`Success`,
  awaiting_action: msg`Action required`,
  soft_skip: msg`Skipped`,
  disabled: msg`Disabled`,
  not_found: msg`Not found`,
  failed: msg`Failed`,
};

export function automationCardFor(
  call: ToolCallSegment,
  idOfName: (name: string) => string | undefined,
): AutomationCard | null {
  if (call.name !== "automation") return null;
  const input = normalizeToolInput(call.input);
  const action = trimmedText(input.action);
  if (action !== "create" && action !== "update" && action !== "run") return null;

  const row = recordOf(call.resultRow);
  const field = (key: string) => trimmedText(row[key]) || trimmedText(input[key]);
  const name = field("name") || t`Automation`;
  const targetAutomationId = field("id") || idOfName(name);
  const targetThreadId = (action === "run" && trimmedText(row.runId)) || undefined;
  const cron = field("schedule");
  const schedule = { label: t`Schedule`, value: cron && describeCronSchedule(cron) };
  const rows =
    action === "run"
      ? [
          { label: t`Outcome`, value: automationOutcomeLabel(trimmedText(row.outcome)) },
          {
            label: t`Thread`,
            value: targetThreadId ? t`Open run thread` : "",
            leadsToThread: true,
          },
          schedule,
        ]
      : [
          schedule,
          { label: t`Mode`, value: sentenceCase(trimmedText(recordOf(input.config).mode)) },
          { label: t`Status`, value: row.enabled === false ? t`Disabled` : t`Enabled` },
        ];
  const isRunning = isRunningToolCall(call);
  const isError = call.status === "error";
  return {
    action,
    title: translate(TITLES[action][isRunning ? "running" : isError ? "failed" : "done"]),
    subtitle: name,
    rows: rows.filter(({ value }) => value),
    isRunning,
    isError,
    targetThreadId,
    targetAutomationId,
    isClickable: Boolean(action === "run" ? targetThreadId : targetAutomationId),
  };
}

function automationOutcomeLabel(outcome: string): string {
  const known = ownValue(OUTCOMES, outcome);
  return known ? translate(known) : sentenceCase(outcome);
}
