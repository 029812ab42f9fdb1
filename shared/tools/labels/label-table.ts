import { t } from "@lingui/core/macro";
import { ownValue } from "../../json.ts";
import { type MessageDescriptor, translate } from "../../locale/i18n.ts";
import type { JsonRecord } from "../../types/chat.ts";
import { labelText, nameOf, type ToolLabelContext } from "../label-text.ts";

/** Takes the input in its flat form. */
export type LabelBuilder = (input: JsonRecord, context?: ToolLabelContext) => string;

/** Never a translated text, since the language can change. A plain string reads the same in all. */
export type Label = MessageDescriptor | LabelBuilder | string;

export function resolveLabel(label: Label, input: JsonRecord, context?: ToolLabelContext): string {
  if (typeof label === "string") return label;
  return typeof label === "function" ? label(input, context) : translate(label);
}

/** Labels a call by the row for what a field of its input says. */
export function byField(
  field: string,
  rows: Record<string, Label>,
  otherwise: Label,
): LabelBuilder {
  return (input, context) =>
    resolveLabel(ownValue(rows, labelText(input[field])) ?? otherwise, input, context);
}

export function byAction(rows: Record<string, Label>, otherwise: Label): LabelBuilder {
  return byField("action", rows, otherwise);
}

/** Makes rows that all speak of one thing, such as the app or the thread that a call is about. */
export function about<Subject>(find: (input: JsonRecord, context?: ToolLabelContext) => Subject) {
  return (label: (subject: Subject) => string): LabelBuilder =>
    (input, context) =>
      label(find(input, context));
}

/** For a call that no row knows, by the agent's own name for what it does. */
export const otherAction = about((input) => labelText(input.action));

export function onComputer(label: Label): LabelBuilder {
  return (input, context) => {
    const call = resolveLabel(label, input, context);
    const computer = nameOf(input.computerId, context?.computerLabels);
    return computer ? t`${call} on ${computer}` : call;
  };
}

/** A value that the label has no word for while it is missing, as when the input still streams. */
export function awaited(value: unknown): string {
  return labelText(value, "…");
}

/** A part of a label that only shows when it has a value. */
export function optional(before: string, value: unknown, after = ""): string {
  const text = labelText(value);
  return text && before + text + after;
}
