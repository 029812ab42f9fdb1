import { recordOf } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";

/** What the user can have done with the computers of the open space, and with what runs there. */
export class ComputerActions {
  constructor(private readonly runtime: AppRuntime) {}

  /** On this device it works without a space too, on others without the service: it ends a shell whose row is deleted. */
  async killTerminal(sessionId: string): Promise<void> {
    const { api, computer, currentDeviceState, panes, space } = this.runtime;
    const isHere = currentDeviceState.terminals.some(({ id }) => id === sessionId);
    const spaceId = space.currentSpaceId;
    panes.closeSessionTabs("terminal", sessionId);
    this.forgetRow("terminal_sessions", sessionId);
    if (isHere) await computer.killTerminal(sessionId);
    else if (spaceId) {
      const route = "/spaces/:spaceId/computers/terminals/:sessionId";
      await api.rpc.delete(route, { param: { spaceId, sessionId } }).catch(() => {});
    }
  }

  async killDesktopSession(sessionId: string): Promise<void> {
    const { computer, currentDeviceState } = this.runtime;
    if (currentDeviceState.desktops.some((desktop) => desktop.sessionId === sessionId)) {
      const { error } = recordOf(await computer.closeDesktopSession(sessionId));
      if (error) return;
    }
    this.forgetRow("live_sessions", sessionId);
  }

  async killBrowserTab(browserTabId: string): Promise<void> {
    const { browser, computer, currentDeviceState } = this.runtime;
    const isHere = currentDeviceState.liveBrowserTabIds.has(browserTabId);
    if (isHere && !(await browser.mayEnd(browserTabId))) return;
    this.forgetRow("browser_tabs", browserTabId);
    if (isHere) await computer.destroyBrowserTab(browserTabId);
  }

  /** The computer's own news would take it away as well, only later. */
  private forgetRow(table: "terminal_sessions" | "live_sessions" | "browser_tabs", id: string) {
    void this.runtime.db.delete(table, "id = ?", [id]).catch(() => {});
  }
}
