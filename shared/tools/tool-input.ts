import { isRecord } from "../json.ts";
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
