/*
 * Puts a tool call into words: its label for each status, its subtitle, its activity and the
 * question it waits with. The functions choose a slot of the tool's display entry and leave the
 * lookup to `labelOf`, which normalizes the input and resolves the label. Where a tool has no
 * entry or no such slot, most of them fall back to a readable form of its name. The context is
 * optional, and supplies names for ids.
 */
import { t } from "@lingui/core/macro";
import { attempt } from "../attempt.ts";
import { ownValue, recordOf, textOf } from "../json.ts";
import { translate } from "../locale/i18n.ts";
import type { ToolCallSegment } from "../runtime/conversation/thread/records/segments.ts";
import type { JsonRecord, ToolCallStatus } from "../types/chat.ts";
import { humanizeToolName, labelText, type ToolLabelContext } from "./label-text.ts";
import { TOOL_DISPLAY_CONFIG } from "./labels/display-config.ts";
import { resolveLabel } from "./labels/label-table.ts";
import { normalizeToolInput } from "./tool-input.ts";

/**
 * The slots of a display entry that may be missing and that depend on the input. The display name
 * is not among them, as it is translated directly.
 */
type LabelSlot =
  | "activityLabel"
  | "formatCall"
  | "formatSuccess"
  | "formatError"
  | "formatSubtitle"
  | "requiredActionTitle";

export function formatToolCallLabel(
  name: string,
  input: JsonRecord,
  status?: ToolCallStatus,
  context?: ToolLabelContext,
): string {
  // The inner label is made with the status "running", so this branch is not entered again. The
  // object around it gives the placeholder the name `label` in the message catalogue.
  if (status === "cancelled")
    return t`Cancelled: ${{ label: formatToolCall(name, input, context) }}`;
  // No status, or one such as "awaiting_action", is worded like a call under way.
  const slot =
    status === "success" ? "formatSuccess" : status === "error" ? "formatError" : "formatCall";
  return labelOf(name, slot, input, context) ?? humanizeToolName(name || "tool");
}

export function formatToolCall(
  name: string,
  input: JsonRecord,
  context?: ToolLabelContext,
): string {
  return formatToolCallLabel(name, input, "running", context);
}

export function toolActivityLabel(
  name: string,
  input: JsonRecord = {},
  context?: ToolLabelContext,
): string {
  return labelOf(name, "activityLabel", input, context) ?? humanizeToolName(name);
}

export function toolSubtitle(
  name: string,
  input: JsonRecord,
  context?: ToolLabelContext,
): string | undefined {
  // An empty subtitle counts as none.
  return labelOf(name, "formatSubtitle", input, context) || undefined;
}

export function toolDisplayName(name: string): string {
  if (!name) return t`Unknown tool`;
  // Looks at own entries only, so a tool called "constructor" gets its readable name and not
  // something inherited.
  const config = ownValue(TOOL_DISPLAY_CONFIG, name);
  return config ? translate(config.displayName) : humanizeToolName(name);
}

/** Of the question that a call waits with. One that a rule asks has no title of its own. */
export function questionTitleOf({ name, input, meta }: ToolCallSegment): string {
  const tool = toolDisplayName(name);
  const ownTitle = labelText(meta?.requiredAction?.title);
  // An empty title falls through to the next source, which is why this is not `??`.
  return ownTitle || labelOf(name, "requiredActionTitle", input) || t`Allow "${tool}"?`;
}

/** The label by which a call is searched for; it shows ids where a row shows names. */
export function plainToolLabel(call: Partial<ToolCallSegment>): string {
  const { name = "", input = {}, status = "success" } = call;
  // Passes no context, which is what leaves the ids in place. The bare name stands in when no
  // label can be made.
  return (attempt(() => formatToolCallLabel(name, input, status)) ?? name).trim();
}

export function toolResultText({ errorText, result }: Partial<ToolCallSegment>): string {
  // The error text comes before the result. A result is either a text itself or a record with a
  // text in `content`; anything else gives an empty string.
  return textOf(errorText) || (textOf(result) ?? textOf(recordOf(result).content) ?? "");
}

function labelOf(name: string, slot: LabelSlot, input: JsonRecord, context?: ToolLabelContext) {
  const label = ownValue(TOOL_DISPLAY_CONFIG, name)?.[slot];
  // Normalizing here lets callers pass either form of input, and the label functions see only the
  // flat one.
  return label && resolveLabel(label, normalizeToolInput(input), context);
}
