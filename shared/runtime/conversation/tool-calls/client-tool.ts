import type { ClientToolInvocation, ClientToolResult } from "../../../types/realtime.ts";
import type { AppRuntime } from "../../app-runtime.ts";

/** What the button "Allow health access" runs. */
export const healthPermissionTool = "system.health.request_permission";

/** Gets the input in its flat form, and may throw. */
export type ClientToolHandler = (
  invocation: ClientToolInvocation,
  runtime: AppRuntime,
  /** Ends when nobody waits for the result any more. */
  signal?: AbortSignal,
) => Promise<ClientToolResult>;

export function toolError(content: string): ClientToolResult {
  return { content, isError: true };
}

export function jsonToolResult(value: unknown, { isError = false } = {}): ClientToolResult {
  return { content: JSON.stringify(value), isError };
}
