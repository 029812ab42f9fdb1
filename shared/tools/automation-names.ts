/*
 * Collects names from one "automation" call out of its input, result row, result items and result
 * text, in that order. A later source overwrites an earlier one for the same id, and a pair counts
 * only when both halves are non-empty after trimming. Text names no id by itself, so its name is
 * filed under the id in the input.
 */
import { isRecord, listOf, parseRecord } from "../json.ts";
import type { ToolCallSegment } from "../runtime/conversation/thread/records/segments.ts";
import { trimmedText } from "./label-text.ts";
import { normalizeToolInput } from "./tool-input.ts";

/** The names of automations, by id, that a call has set or read. */
export function automationNamesFromToolCall(call: ToolCallSegment): Map<string, string> {
  const names = new Map<string, string>();
  if (call.name !== "automation") return names;
  const input = normalizeToolInput(call.input);
  const fromResult = {
    id: input.id,
    name: automationNameFromResult(call.result, trimmedText(input.id)),
  };
  for (const source of [input, call.resultRow, ...listOf(call.resultItems), fromResult]) {
    if (!isRecord(source)) continue;
    const [id, name] = [trimmedText(source.id), trimmedText(source.name)];
    if (id && name) names.set(id, name);
  }
  return names;
}

export function automationNameFromResult(result: unknown, id?: string): string | null {
  if (typeof result !== "string") return null;
  const record = parseRecord(result);
  // A result that parses as a record settles the matter: without a name in it, the text is not
  // searched further.
  if (record) return trimmedText(record.name) || null;
  const quoted = /automation\s+"([^"]+)"/i.exec(result)?.[1];
  if (quoted || !id) return quoted ?? null;
  const listed = result
    .split("\n")
    .map((line) => line.includes(id) && /^-\s+(.+?)\s+\(/.exec(line)?.[1]?.trim());
  return listed.find(Boolean) || null;
}
