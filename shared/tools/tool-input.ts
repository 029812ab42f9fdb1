import { isRecord, recordOf, textOf } from "../json.ts";
import type { JsonRecord } from "../types/chat.ts";

/** Keys that never name an action. */
export const TOOL_INPUT_RESERVED_KEYS: readonly string[] = ["_reason"];

/** The agent writes `{ action: "read", path }` or `{ read: { path } }`; readers get the first form. */
export function normalizeToolInput(input: JsonRecord): JsonRecord {
  if (typeof input.action === "string") return input;
  const [action, ...others] = Object.keys(input).filter(
    (key) => !TOOL_INPUT_RESERVED_KEYS.includes(key),
  );
  if (action === undefined || others.length > 0) return input;
  const wrapped = input[action];
  if (!isRecord(wrapped)) return { ...input, action };
  return { ...wrapped, ...("_reason" in input && { _reason: input._reason }), action };
}

/** What a call does; empty when its input does not say. A terminal with a command runs it. */
export function toolAction(name: string, input: JsonRecord): string {
  const flat = normalizeToolInput(input);
  if (typeof flat.action === "string" && flat.action) return flat.action;
  return name === "terminal" && textOf(flat.command ?? flat.cmd)?.trim() ? "run" : "";
}

/** The field, untrimmed, when it is a text that holds more than blanks. */
export function nonBlankField(record: JsonRecord, key: string): string | undefined {
  const text = textOf(record[key]);
  return text?.trim() ? text : undefined;
}

export function inputContainerId(input: JsonRecord): string | undefined {
  return (
    textOf(input.container_drive_item_id || input.container_id || input.containerId) || undefined
  );
}

export function inputComputerId(input: JsonRecord): string | undefined {
  const { computerId, on } = normalizeToolInput(input);
  return textOf(computerId) || textOf(recordOf(on).computerId);
}
