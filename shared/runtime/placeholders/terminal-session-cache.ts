import { EmptyModule } from "../runtime-module.ts";

export interface TerminalSessionTarget {
  computerId: string;
  shell: string | null;
  cwd: string | null;
}

/** Knows no session, so none is offered for reattaching. */
export class TerminalSessionCachePlaceholder extends EmptyModule {
  watch(_sessionId: string) {}

  unwatch(_sessionId: string) {}

  get(_sessionId: string): TerminalSessionTarget | undefined {
    return undefined;
  }
}
