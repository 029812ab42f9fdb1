import type { JsonRecord } from "../../../../types/chat.ts";
import type { ClientToolResult } from "../../../../types/realtime.ts";
import { jsonToolResult } from "../client-tool.ts";

export type HealthErrorCode =
  | "permission_required"
  | "permission_denied"
  | "history_permission_required"
  | "capability_unsupported"
  | "marker_unsupported"
  | "operation_unsupported"
  | "invalid_unit"
  | "invalid_range"
  | "cursor_invalid"
  | "cursor_expired"
  | "rate_limited"
  | "native_unavailable"
  | "partial_write";

/** A failure that the agent can tell by its code. */
export class HealthError extends Error {
  override readonly name = "HealthError";

  constructor(
    readonly code: HealthErrorCode,
    message: string,
    readonly details?: JsonRecord,
  ) {
    super(message);
  }
}

export function jsonToolError(
  { code, message, details }: HealthError,
  { isError = true } = {},
): ClientToolResult {
  return jsonToolResult({ ok: false, code, error: message, details }, { isError });
}
