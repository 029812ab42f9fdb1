/*
 * Starts, finds, awaits and ends live desktop sessions on computers of the open space, and has
 * terminals cleaned up or killed. Requests go to the service, while the local database holds the
 * rows that list the sessions. Sessions that the service answers with pass through `keepRow`,
 * which writes them locally without holding up the caller. Ending a session or changing desktop
 * access goes the other way round: local rows first, then the service.
 */
import { observable, runInAction } from "mobx";
import { recordOf } from "../../../../json.ts";
import { liveSessionNotReady } from "../../../../types/failure-codes.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { expectOkResponse, hasCode, readJsonResponse } from "../../../ground/api/responses.ts";
import { upsertSyncedRow } from "../../../ground/db/synced-rows.ts";

const liveSessionsRoute = "/spaces/:spaceId/computers/:computerId/live-sessions";

export interface LiveSessionRecord {
  sessionId?: string;
  display?: string;
  name?: string;
  username?: string;
  url?: string;
  protocol?: string;
  canClose?: boolean;
}

/** What the user can have done with the terminals and live desktops of computers. */
export class SessionActions {
  /**
   * Ids of computers with a start request under way. It is both the guard against a second start
   * and what observers of `isLiveSessionCreateInFlight` react to.
   */
  private readonly computersStartingSession = observable.set<string>();

  constructor(private readonly runtime: AppRuntime) {}

  /** Ends shells without a row, and deletes rows without a shell. Fails when the service refuses. */
  async refreshTerminals(
    computerId: string,
  ): Promise<{ killedOrphans: number; markedDisconnected: number }> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    // Without an open space this throws, where the live session methods quietly answer null or do
    // nothing.
    if (!spaceId) throw new Error("No space");
    const route = "/spaces/:spaceId/computers/:computerId/terminals/reconcile";
    const answer = api.rpc.post(route, { param: { spaceId, computerId } });
    const summary = recordOf(recordOf(await readJsonResponse(answer)).summary);
    // A count that the summary leaves out is taken as 0.
    const { killedOrphans = 0, markedDisconnected = 0 } = summary;
    return {
      killedOrphans: Number(killedOrphans),
      markedDisconnected: Number(markedDisconnected),
    };
  }

  async killTerminal(sessionId: string): Promise<void> {
    await this.runtime.computerSettings.actions.killTerminal(sessionId);
  }

  /** Observable. */
  isLiveSessionCreateInFlight(computerId: string): boolean {
    return this.computersStartingSession.has(computerId);
  }

  /** Null while another one is being made there. Fails when the service refuses. */
  async createLiveSession(computerId: string): Promise<LiveSessionRecord | null> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    // Nothing is awaited between this check and the add below, so two calls in one turn can't both
    // pass. Null also stands for no open space.
    if (!spaceId || this.isLiveSessionCreateInFlight(computerId)) return null;
    runInAction(() => this.computersStartingSession.add(computerId));
    try {
      const request = { param: { spaceId, computerId }, json: {} };
      const answer = api.rpc.post(liveSessionsRoute, request);
      const session = await readJsonResponse<LiveSessionRecord>(answer);
      this.keepRow(spaceId, computerId, session);
      return session;
    } finally {
      // Runs on failure as well, since an id left behind would block each later start on that
      // computer.
      runInAction(() => this.computersStartingSession.delete(computerId));
    }
  }

  /** Fails while it is not ready. */
  async getLiveSession(computerId: string, sessionId: string): Promise<LiveSessionRecord | null> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return null;
    const answer = api.rpc.get(`${liveSessionsRoute}/:sessionId`, {
      param: { spaceId, computerId, sessionId },
    });
    const session = await readJsonResponse<LiveSessionRecord>(answer);
    this.keepRow(spaceId, computerId, session);
    return session;
  }

  /** Asks again until it can be opened. Null when it has no address by then. */
  async waitForLiveSession(
    computerId: string,
    sessionId: string,
    { timeoutMs = 15_000, intervalMs = 500 } = {},
  ): Promise<LiveSessionRecord | null> {
    // The limit is looked at before each ask and does not cut one short, so a slow answer can run
    // past it. If answers took no time, the defaults would give asks at 0, 500, … 15,000 ms, which
    // makes 31, and an end at 15,500, after one last pause.
    const start = Date.now();
    let notReady: unknown;
    while (Date.now() - start <= timeoutMs) {
      try {
        const session = await this.getLiveSession(computerId, sessionId);
        // No session at all means that no space is open, so waiting would not help. A session
        // without an address is asked for again.
        if (!session || session.url) return session;
      } catch (error) {
        // Only the "not ready" code is waited out, and it is told by code because the message may
        // be translated. Any other failure ends the wait at once.
        if (!hasCode(error, liveSessionNotReady)) throw error;
        notReady = error;
      }
      await new Promise((resolve) => setTimeout(resolve, intervalMs));
    }
    // One refusal as not ready is enough to end in that error, even if later answers came without
    // an address. Null is left for waits in which no ask was refused.
    if (notReady) throw notReady;
    return null;
  }

  /** Its row goes at once, whatever the service answers. */
  async endLiveSession(computerId: string, sessionId: string): Promise<void> {
    const { api, db, panes, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return;
    // Tabs close before the row goes, and the service is told last without being awaited. The
    // promise therefore settles once the row is deleted, and a failed request is ignored.
    panes.closeSessionTabs("desktop", sessionId);
    await db.delete("live_sessions", "id = ?", [sessionId]);
    const param = { spaceId, computerId, sessionId };
    void api.rpc.delete(`${liveSessionsRoute}/:sessionId`, { param }).catch(() => {});
  }

  async killDesktopSession(sessionId: string): Promise<void> {
    await this.runtime.computerSettings.actions.killDesktopSession(sessionId);
  }

  /** Whether the agent may see and move its desktop. */
  async setDesktopAccess(computerId: string, isEnabled: boolean): Promise<void> {
    const { api, db, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return;
    const columns = { desktop_enabled: Number(isEnabled) };
    // The local rows change before the service is asked, so a refusal reaches the caller after
    // they have changed. Switching off also drops the rows of all live sessions on that computer.
    await db.update("computers", columns, "id = ?", [computerId]);
    if (!isEnabled) await db.delete("live_sessions", "computer_id = ?", [computerId]);
    const request = { param: { spaceId, computerId }, json: { desktop_enabled: isEnabled } };
    await expectOkResponse(api.rpc.patch("/spaces/:spaceId/computers/:computerId", request));
  }

  /** Lists it before sync does. */
  private keepRow(spaceId: string, computerId: string, session: LiveSessionRecord) {
    const { sessionId, display, name, username, url, protocol, canClose } = session;
    // The id is the key of the row, so an answer without one is not listed.
    if (!sessionId) return;
    // Two sets of columns are handed on: these, and `row` below, which adds the space, the
    // computer and a start time of now. Gaps are filled here: a missing protocol becomes "iframe",
    // and only an explicit `canClose: false` gives 0, so a session that says nothing about it can
    // be closed.
    const shown = {
      display: display ?? "",
      label: name ?? null,
      username: username ?? null,
      url: url ?? null,
      protocol: protocol ?? "iframe",
      status: "active",
      can_view: 1,
      can_pointer: 1,
      can_keyboard: 1,
      can_scroll: 1,
      can_clipboard: 1,
      can_touch: 0,
      can_close: canClose === false ? 0 : 1,
    };
    const row = {
      ...shown,
      space_id: spaceId,
      computer_id: computerId,
      source_kind: "desktop",
      platform: "desktop",
      started_at: Date.now(),
    };
    // Not awaited, and a failed write is dropped, so the caller gets its session either way.
    upsertSyncedRow(this.runtime, "live_sessions", sessionId, shown, row).catch(() => {});
  }
}
