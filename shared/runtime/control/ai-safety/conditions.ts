import { msg, plural, t } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../../../locale/i18n.ts";
import { speaksEnglish } from "../../../locale/page-language.ts";
import type { ConditionOperator, PolicyCondition } from "../../../types/tool-policy.ts";
import { policyFieldsOf } from "./condition-fields.ts";
import { policyValueLabel } from "./value-labels.ts";

export type Conditions = readonly PolicyCondition[] | null;

const operatorLabels: Record<ConditionOperator, MessageDescriptor | string> = {
  eq: msg`equals`,
  contains: msg`contains`,
  startsWith: msg`starts with`,
  endsWith: msg`ends with`,
  matches: msg`matches`,
  gt: ">",
  lt: "<",
  gte: ">=",
  lte: "<=",
  oneOf: msg`is one of`,
};

const isText = msg`is`;

/** With a name in place of an id, a field "is" its value. */
export function operatorLabel(operator: ConditionOperator, isOfName = false): string {
  const label = isOfName && operator === "eq" ? isText : operatorLabels[operator];
  return typeof label === "object" ? translate(label) : (label ?? operator);
}

/** What an editor leaves: rows without a value are not meant yet. */
export function completeConditions(draft: readonly PolicyCondition[]): Conditions {
  const complete = draft.filter(({ field, value }) => field && value);
  return complete.length > 0 ? complete : null;
}

export function summarizeConditions(
  toolId: string,
  conditions: Conditions,
  names: ReadonlyMap<string, string>,
): string {
  const [first, ...others] = conditions ?? [];
  if (!first) return t({ message: "All", context: "calls" });
  if (others.length > 0) {
    return plural(others.length + 1, { one: "# condition", other: "# conditions" });
  }
  const field = policyFieldsOf(toolId).find(({ name }) => name === first.field);
  const name = names.get(first.value);
  const label = field ? translate(field.label) : first.field;
  const operator = operatorLabel(first.op, name !== undefined);
  const isWord = !speaksEnglish() && field?.enumValues?.includes(first.value);
  const value = name ?? (isWord ? policyValueLabel(first.value) : first.value);
  return t({ message: `${label} ${operator} ${value}`, comment: "Action equals write" });
}
