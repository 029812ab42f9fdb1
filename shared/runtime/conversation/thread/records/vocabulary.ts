/*
 * Sorts chat roles, segment types and tool call statuses by plain comparison, keeping no state and
 * never throwing.
 */
import type { MessageRole, TextSegmentType, ToolCallStatus } from "../../../../types/chat.ts";

/** The other statuses are final. */
export const ACTIVE_TOOL_CALL_STATUSES: readonly ToolCallStatus[] = [
  "pending",
  "awaiting_action",
  "running",
];

/**
 * Anything unlisted, null included, gives false. The compiler does not check the list against the
 * type, so a new role must be added here too.
 */
export function isMessageRole(value: unknown): value is MessageRole {
  return value === "user" || value === "assistant" || value === "system";
}

/** Whether a message of this role opens a turn. */
export function isUserOrSystemRole(role: MessageRole): boolean {
  return role === "user" || role === "system";
}

export function isTextSegmentType(type: unknown): type is TextSegmentType {
  return type === "text" || type === "thinking" || type === "summary";
}

export function isActiveToolCallStatus(status: ToolCallStatus): boolean {
  return ACTIVE_TOOL_CALL_STATUSES.includes(status);
}
