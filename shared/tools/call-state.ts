import { msg } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../locale/i18n.ts";
import type { ToolCallSegment } from "../runtime/conversation/thread/records/segments.ts";
import { cancelledText, rejectedText, supersededText } from "../types/chat.ts";

/** How far a call has come. Only what is done may be told as done. */
export type CallState = "running" | "asking" | "done" | "failed" | "refused" | "stopped";

const outcomes: Partial<Record<CallState, MessageDescriptor>> = {
  failed: msg`(failed)`,
  refused: msg`(refused)`,
  stopped: msg`(stopped)`,
};

export function callStateOf({ status, errorText }: ToolCallSegment): CallState {
  if (status === "awaiting_action") return "asking";
  if (status === "pending" || status === "running") return "running";
  if (status === "success" && !errorText) return "done";
  if (errorText === rejectedText) return "refused";
  const wasEnded = errorText === cancelledText || errorText === supersededText;
  return status === "cancelled" || wasEnded ? "stopped" : "failed";
}

/** What stands behind the name of a call that has not done its work. */
export function outcomeMark(state: CallState): string | undefined {
  const mark = outcomes[state];
  return mark && translate(mark);
}
