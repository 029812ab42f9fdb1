/*
 * Turns the effort and cost tier values of a model into words for the user. Both tables hold
 * message descriptors, which are translated when a label or description is asked for and not when
 * the module loads. A value that a table lacks gets a fallback text, so callers need not check for
 * it.
 */
import { msg } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import { capitalized } from "./model-ids.ts";

type Texts = [label: MessageDescriptor, description: MessageDescriptor];

const efforts = new Map<string, Texts>([
  ["low", [msg`Low`, msg`Faster responses, less reasoning.`]],
  ["medium", [msg`Medium`, msg`Balanced reasoning and speed.`]],
  ["high", [msg`High`, msg`Default — deeper reasoning.`]],
  ["xhigh", [msg`Extra high`, msg`Slower, more thorough reasoning.`]],
  ["max", [msg`Max`, msg`Maximum reasoning. Slowest and deepest.`]],
]);

/**
 * The keys are those of the efforts, but the words differ: "low" reads "Low" there and "Cheap"
 * here.
 */
const costTiers = new Map<string, Texts>([
  ["low", [msg`Cheap`, msg`Cheap models that can still do the task.`]],
  ["medium", [msg`Standard`, msg`Mid-priced models.`]],
  ["high", [msg`Strong`, msg`Stronger, pricier models.`]],
  ["xhigh", [msg`Very strong`, msg`Very strong, expensive models.`]],
  ["max", [msg`Best`, msg`The most capable models.`]],
]);

export function effortLabel(effort: string): string {
  return textOr(efforts.get(effort)?.[0], capitalized(effort));
}

export function effortDescription(effort: string): string {
  return textOr(efforts.get(effort)?.[1], "");
}

export function costTierLabel(tier: string): string {
  // An unknown tier is shown as it came, "ultra" as "ultra", where an unknown effort would read
  // "Ultra".
  return textOr(costTiers.get(tier)?.[0], tier);
}

export function costTierDescription(tier: string): string {
  return textOr(costTiers.get(tier)?.[1], "");
}

/** The service may know values that we have no words for. */
function textOr(message: MessageDescriptor | undefined, fallback: string): string {
  return message ? translate(message) : fallback;
}
