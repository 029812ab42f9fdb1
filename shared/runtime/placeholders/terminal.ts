/*
 * Reports no active terminal, and answers both opening and reattaching with `sayNotThereYet`.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { sayNotThereYet } from "./not-there-yet.ts";
import type { TerminalSessionTarget } from "./terminal-session-cache.ts";

export class TerminalPlaceholder extends EmptyModule {
  readonly activeTerminal: { id: string } | null = null;

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  openTerminal(_options?: { computerId?: string }) {
    sayNotThereYet(this.runtime);
  }

  /**
   * The type demands a full target of computer, shell and directory, though none of it is used
   * here.
   */
  reattachSession(_session: { id: string; computerLabel?: string } & TerminalSessionTarget) {
    sayNotThereYet(this.runtime);
  }
}
