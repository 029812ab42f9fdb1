/*
 * Supports no tools: the list is empty and `execute` stays undefined, so callers must check it
 * first.
 */
import type { ClientToolInvocation, ClientToolResult } from "../../types/realtime.ts";
import { EmptyModule } from "../runtime-module.ts";

export class ToolExecutorPlaceholder extends EmptyModule {
  readonly execute?: (request: ClientToolInvocation) => Promise<ClientToolResult>;

  supportedTools(): string[] {
    return [];
  }
}
