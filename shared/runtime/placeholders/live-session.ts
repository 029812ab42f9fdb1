/*
 * Drives live sessions over the `rpc` client and shows them through the panes. Each request uses
 * the space that is current when the method is called; without one, a start yields null and an end
 * does nothing. Opening looks the session up through `computerSettings`, then hands the panes a
 * `desktop` config.
 */
import { t } from "@lingui/core/macro";
import { readJsonResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { LIVE_SESSIONS_ROUTE, type LiveSessionRecord } from "../computers/list/computer-actions.ts";
import { EmptyModule } from "../runtime-module.ts";

/** Starts, opens and ends the live views of computers, and keeps no list of them. */
export class LiveSessionPlaceholder extends EmptyModule {
  /**
   * Computers whose start request is still pending.
   */
  private readonly startingComputers = new Set<string>();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  async startSession(computerId: string): Promise<LiveSessionRecord | null> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    // A repeated start for the same computer returns null while the first is pending, so two quick
    // clicks send one request. Different computers can start side by side.
    if (!spaceId || this.startingComputers.has(computerId)) return null;
    this.startingComputers.add(computerId);
    // `finally` frees the computer after a failure too; otherwise one failed start would block all
    // later ones. The rejection still reaches the caller.
    return readJsonResponse<LiveSessionRecord>(
      api.rpc.post(LIVE_SESSIONS_ROUTE, { param: { spaceId, computerId }, json: {} }),
    ).finally(() => this.startingComputers.delete(computerId));
  }

  async endSession(computerId: string, sessionId: string): Promise<void> {
    const { api, panes, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return;
    // `flatMap` builds a new array, so closing a tab doesn't disturb the loop.
    for (const tab of panes.tabStores.flatMap(({ tabs }) => tabs)) {
      const config: Record<string, unknown> = { ...tab.config };
      if (config.type === "desktop" && config.sessionId === sessionId) panes.closeTabById(tab.id);
    }
    const param = { spaceId, computerId, sessionId };
    // Not awaited, and a failure is swallowed, so a resolved `endSession` doesn't mean that the
    // service has ended the session.
    void api.rpc.delete(`${LIVE_SESSIONS_ROUTE}/:sessionId`, { param }).catch(() => {});
  }

  async openSession(computerId: string, sessionId: string): Promise<void> {
    const { computer, computerSettings, panes, toast } = this.runtime;
    if (computerId === computer.deviceComputerId) {
      toast.error(t`You can't view this computer's live session from itself.`);
      return;
    }
    const found = computerSettings.actions.getLiveSession(computerId, sessionId);
    // A failed lookup is treated like a missing session: no tab opens and no message is shown.
    const session = await found.catch(() => null);
    if (!session) return;
    const { url, protocol } = session;
    const computerLabel = computerSettings.computerLabelMap.get(computerId) ?? t`Computer`;
    panes.navigation.openResource({
      config: { type: "desktop", sessionId, computerId, computerLabel, url, protocol },
    });
  }
}
