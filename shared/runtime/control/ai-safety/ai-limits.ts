import { msg } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import type { AiLimitCounter } from "../../../types/tool-policy.ts";

/** With what a limit begins when it is switched on. Until then there is none. */
export const DEFAULT_AI_LIMITS: Record<AiLimitCounter, number> = {
  files_modified: 20,
  files_deleted: 5,
  browser_actions: 30,
  tool_calls: 50,
};

const labels: Record<AiLimitCounter, MessageDescriptor> = {
  files_modified: msg`Files modified`,
  files_deleted: msg`Files deleted`,
  browser_actions: msg`Browser actions`,
  tool_calls: msg`Total tool calls`,
};

export function aiLimitLabel(counter: AiLimitCounter): string {
  return translate(labels[counter]);
}
