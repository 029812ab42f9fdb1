import type { BrowserErrorCode } from "../types/browser-engine.ts";
import type { JsonRecord } from "../types/chat.ts";
import type { ClientToolResult, ToolResultFile } from "../types/realtime.ts";

export type BrowserToolErrorCode =
  | BrowserErrorCode
  | "browser_action_unsupported"
  | "browser_operation_aborted"
  | "browser_runtime_unavailable"
  | "browser_resource_limit"
  | "browser_element_not_found"
  | "browser_element_unusable"
  | "browser_dialog_open"
  | "browser_page_busy";

/** Read by a model. */
export interface BrowserToolResult extends ClientToolResult {
  code?: BrowserToolErrorCode;
  row?: JsonRecord;
  items?: JsonRecord[];
  total?: number;
  files?: ToolResultFile[];
}

/** Its message says what is wrong and what to do about it. */
export class BrowserToolError extends Error {
  constructor(
    readonly code: BrowserToolErrorCode,
    message: string,
  ) {
    super(message);
  }
}

export function said(content: string, more: Partial<BrowserToolResult> = {}): BrowserToolResult {
  return { content, isError: false, ...more };
}

export function failed(code: BrowserToolErrorCode, content: string): BrowserToolResult {
  return { content, isError: true, code };
}

/** A text that a model can still read, and how to get the rest. */
export function limited(text: string, maxLength: number, way: string): string {
  if (text.length <= maxLength) return text;
  return `${text.slice(0, maxLength)}\n… ${text.length - maxLength} more characters. ${way}`;
}
