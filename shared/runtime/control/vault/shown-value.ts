import type { SecretField, SecretValues } from "../../../types/secret.ts";
import { isPlainShownSecretField } from "./field-types.ts";
import { MASKED_SECRET_VALUE, type SecretRecord, valueText } from "./secret-record.ts";

export interface ShownValue {
  text: string;
  /** There is no value behind it. */
  isEmpty: boolean;
  /** The user can copy or reveal it. */
  hasActions: boolean;
}

/** What stands for the value of a field, before its payload is known (null) and afterwards. */
export function shownValue(
  field: SecretField,
  { metadata }: SecretRecord,
  payload: SecretValues | null,
  isRevealed: boolean,
): ShownValue {
  const values = field.source === "metadata" ? metadata : payload;
  const value = valueText(values, field.key);
  const isPlain = isPlainShownSecretField(field);
  const isKnown = field.source === "metadata" || payload !== null;
  const isEmpty = isKnown && !value;
  const text = isEmpty ? "-" : value;
  return {
    text: isPlain || isRevealed ? text : MASKED_SECRET_VALUE,
    isEmpty,
    // A plain value is shown by itself once it is known, and until then there must be a way to it.
    hasActions: !isEmpty && !(isPlain && isKnown),
  };
}
