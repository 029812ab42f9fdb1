import type { AppRuntime } from "../../../app-runtime.ts";
import type { LiveSessionRecord } from "../../list/computer-actions.ts";

/** What the user can have done with the terminals and live desktops of computers. */
export class SessionActions {
  constructor(protected readonly runtime: AppRuntime) {}

  /** Ends shells without a row, and deletes rows without a shell. */
  async refreshTerminals(
    _computerId: string,
  ): Promise<{ killedOrphans: number; markedDisconnected: number }> {
    return { killedOrphans: 0, markedDisconnected: 0 };
  }

  async killTerminal(sessionId: string): Promise<void> {
    await this.runtime.computerSettings.actions.killTerminal(sessionId);
  }

  /** Null while another one is being made there. */
  async createLiveSession(_computerId: string): Promise<LiveSessionRecord | null> {
    return null;
  }

  isLiveSessionCreateInFlight(_computerId: string): boolean {
    return false;
  }

  async endLiveSession(_computerId: string, _sessionId: string): Promise<void> {}

  async killDesktopSession(sessionId: string): Promise<void> {
    await this.runtime.computerSettings.actions.killDesktopSession(sessionId);
  }

  async enableDesktopAccess(_computerId: string): Promise<void> {}

  async disableDesktopAccess(_computerId: string): Promise<void> {}
}
