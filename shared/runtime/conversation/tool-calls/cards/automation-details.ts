import { msg, t } from "@lingui/core/macro";
import { ownValue, recordOf } from "../../../../json.ts";
import { translate } from "../../../../locale/i18n.ts";
import { sentenceCase, trimmedText } from "../../../../tools/label-text.ts";
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import { describeCronSchedule } from "../../../control/automations/cron-schedule.ts";
import type { ToolCallSegment } from "../../thread/records/segments.ts";

export interface AutomationDetail {
  label: string;
  value: string;
  leadsToThread?: boolean;
}

const outcomes = {
  success: msg`Success`,
  awaiting_action: msg`Action required`,
  soft_skip: msg`Skipped`,
  disabled: msg`Disabled`,
  not_found: msg`Not found`,
  failed: msg`Failed`,
};

/** When an automation runs, and what has become of it. */
export function automationDetailsFor(call: ToolCallSegment): AutomationDetail[] {
  const input = normalizeToolInput(call.input);
  const row = recordOf(call.resultRow);
  const cron = trimmedText(row.schedule) || trimmedText(input.schedule);
  const schedule = { label: t`Schedule`, value: cron && describeCronSchedule(cron) };
  const details =
    trimmedText(input.action) === "run"
      ? [
          { label: t`Outcome`, value: outcomeLabel(trimmedText(row.outcome)) },
          {
            label: t`Thread`,
            value: trimmedText(row.runId) && t`Open run thread`,
            leadsToThread: true,
          },
          schedule,
        ]
      : [
          schedule,
          { label: t`Mode`, value: sentenceCase(trimmedText(recordOf(input.config).mode)) },
          { label: t`Status`, value: row.enabled === false ? t`Disabled` : t`Enabled` },
        ];
  return details.filter(({ value }) => value);
}

function outcomeLabel(outcome: string): string {
  const known = ownValue(outcomes, outcome);
  return known ? translate(known) : sentenceCase(outcome);
}
