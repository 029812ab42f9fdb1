import { EmptyModule } from "../runtime-module.ts";
import type { TerminalSessionTarget } from "./terminal-session-cache.ts";

export class TerminalPlaceholder extends EmptyModule {
  readonly activeTerminal: { id: string } | null = null;

  reattachSession(_session: { id: string; computerLabel?: string } & TerminalSessionTarget) {}
}
