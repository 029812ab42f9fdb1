import { msg, t } from "@lingui/core/macro";
import { recordOf } from "../../../../json.ts";
import { translate } from "../../../../locale/i18n.ts";
import { trimmedText } from "../../../../tools/label-text.ts";
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import { isRunningToolCall, type ToolCallSegment } from "../../thread/records/segments.ts";

export interface AutomationCard {
  action: "create" | "update" | "run";
  title: string;
  subtitle: string;
  /** `automationDetailsFor` tells them. */
  hasDetails: boolean;
  isRunning: boolean;
  isError: boolean;
  /** The thread of a run. */
  targetThreadId?: string;
  targetAutomationId?: string;
  isClickable: boolean;
}

const titles = {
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
  const isRunning = isRunningToolCall(call);
  const isError = call.status === "error";
  // A call that waits for the user has done nothing yet.
  const isOpen = isRunning || call.status === "awaiting_action";
  return {
    action,
    title: translate(titles[action][isOpen ? "running" : isError ? "failed" : "done"]),
    subtitle: name,
    hasDetails: action !== "run" || Boolean(row.outcome || targetThreadId || field("schedule")),
    isRunning,
    isError,
    targetThreadId,
    targetAutomationId,
    isClickable: Boolean(action === "run" ? targetThreadId : targetAutomationId),
  };
}
