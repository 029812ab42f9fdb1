import { action, observable, observableRef } from "mobx";
import { noBrowserRuns } from "../../../types/failure-codes.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse, hasCode, readJsonResponse } from "../../ground/api/responses.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";
import type { BrowserTabRow } from "../list/computer-settings-store.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import { cloudBrowser } from "./browser-providers.ts";
import { closePage } from "./close-page.ts";

const browsersRoute = "/spaces/:spaceId/browsers";
const sessionRoute = `${browsersRoute}/sessions/:sessionId`;
const profileRoute = `${browsersRoute}/profiles/:profileId`;

/** Stands in for the profile of this device's own browser until that has a row. */
const pseudoIdPrefix = "__";

export interface BrowserSessionRecord {
  sessionId?: string;
  url?: string;
  protocol?: string;
}

interface ConnectedBrowser {
  profile: { id: string; name: string; provider: string; providerRef?: string };
  session: { id: string };
}

/** What is under way on a computer: a new session, or the first one of a browser that is being connected. */
export type BrowserRequest = "session" | "connection";

export type ProxyChange = "enable" | "disable" | "retry" | "rotate";

/** What the user can have done with the browsers of the open space. Whatever fails is thrown. */
export class BrowserActions {
  private readonly requests = observable.map<string, BrowserRequest>();
  /** The space in which the service solves the challenges that pages show. */
  @observableRef private accessor verifyingSpaceId: string | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly panel: ComputerPanel,
  ) {}

  get isVerificationAvailable(): boolean {
    const { currentSpaceId } = this.runtime.space;
    return currentSpaceId !== null && currentSpaceId === this.verifyingSpaceId;
  }

  requestOn(computerId: string): BrowserRequest | null {
    return this.requests.get(computerId) ?? null;
  }

  /** Does nothing while another request is under way on that computer. */
  async during<Result>(
    computerId: string,
    request: BrowserRequest,
    run: () => Promise<Result>,
  ): Promise<Result | null> {
    if (this.requests.has(computerId)) return null;
    this.noteRequest(computerId, request);
    try {
      return await run();
    } finally {
      this.noteRequest(computerId, null);
    }
  }

  async refreshVerificationAvailability(): Promise<void> {
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) return;
    const route = `${browsersRoute}/verification/availability` as const;
    const answer = this.runtime.api.rpc.get(route, { param: { spaceId } });
    const isAvailable = await readJsonResponse<{ available?: unknown }>(answer).then(
      ({ available }) => available === true,
      () => false,
    );
    this.noteAvailability(spaceId, isAvailable);
  }

  async createSession(computerId: string): Promise<BrowserSessionRecord | null> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return null;
    const request = { param: { spaceId }, json: { computerId } };
    const session = await readJsonResponse<BrowserSessionRecord>(
      api.rpc.post(`${browsersRoute}/sessions`, request),
    );
    // The profile of a computer's first session comes by sync, and that brings the session along.
    const [profile] = this.panel.rows.profilesByComputer.of(computerId);
    if (session.sessionId && profile) {
      this.addRow("browser_sessions", {
        id: session.sessionId,
        space_id: spaceId,
        computer_id: computerId,
        profile_id: profile.id,
        provider: profile.provider || cloudBrowser,
        url: session.url ?? null,
        protocol: session.protocol ?? "iframe",
      });
    }
    return session;
  }

  async endSession(sessionId: string): Promise<void> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId) return;
    await expectOkResponse(api.rpc.delete(sessionRoute, { param: { spaceId, sessionId } }));
    this.removeTabsOf([sessionId]);
  }

  /** Answers the token with which the browser's extension is paired. */
  async connectExtension(computerId: string, browser: string): Promise<string> {
    const { api } = this.runtime;
    const spaceId = this.requireSpace();
    const request = { param: { spaceId }, json: { computerId, browser } };
    const { profile, session } = await readJsonResponse<ConnectedBrowser>(
      api.rpc.post(`${browsersRoute}/extension/connect`, request),
    );
    const { id, name, provider, providerRef = null } = profile;
    const place = { space_id: spaceId, computer_id: computerId, provider };
    this.addRow("browser_profiles", { ...place, id, name, provider_ref: providerRef });
    this.addRow("browser_sessions", { ...place, id: session.id, profile_id: id });
    return session.id;
  }

  async disconnectProfile(profileId: string): Promise<void> {
    const sessionIds = this.sessionIdsOf(profileId);
    const request = { param: { spaceId: this.requireSpace() }, json: { profileId } };
    await expectOkResponse(
      this.runtime.api.rpc.post(`${browsersRoute}/extension/disconnect`, request),
    );
    this.removeTabsOf(sessionIds);
  }

  async deleteProfile(profileId: string): Promise<void> {
    const sessionIds = this.sessionIdsOf(profileId);
    const param = { spaceId: this.requireSpace(), profileId };
    await expectOkResponse(this.runtime.api.rpc.delete(profileRoute, { param }));
    this.removeTabsOf(sessionIds);
  }

  async setAutomaticVerification(profileId: string, isDesired: boolean): Promise<void> {
    const values = { automatic_verification_desired: isDesired ? 1 : 0 };
    await this.runtime.db.update("browser_profiles", values, "id = ?", [requireStored(profileId)]);
  }

  async changeProxy(profileId: string, change: ProxyChange): Promise<void> {
    const param = { spaceId: this.requireSpace(), profileId: requireStored(profileId) };
    const json = change === "enable" ? {} : undefined;
    const route = `${profileRoute}/proxy/${change}` as const;
    await expectOkResponse(this.runtime.api.rpc.post(route, { param, json }));
  }

  /** The program of another device closes its page. Browsers that the service makes up have no program. */
  async closeTab({ id, computer_id: computerId }: BrowserTabRow): Promise<void> {
    const { computer, computerSettings } = this.runtime;
    const isElsewhere = computerId && !computerSettings.isCurrentDevice(computerId);
    if (isElsewhere && computerSettings.displayState(computerId) === "online") {
      const call = <Result>(method: string, params: object) =>
        computer.deviceRpc<Result>(computerId, method, params);
      await closePage(call, id).catch((error) => {
        if (!hasCode(error, noBrowserRuns)) throw error;
      });
    }
    await computerSettings.actions.killBrowserTab(id);
  }

  private requireSpace(): string {
    const spaceId = this.runtime.space.currentSpaceId;
    if (!spaceId) throw new Error("No space selected");
    return spaceId;
  }

  /** Shows what the service has made before sync brings it. */
  private addRow(
    table: "browser_profiles" | "browser_sessions",
    row: Record<string, string | null>,
  ) {
    void insertSyncedRow(this.runtime, table, row).catch(() => {});
  }

  /** By the time that the service has answered, their rows may be gone. */
  private sessionIdsOf(profileId: string): string[] {
    return this.panel.rows.browserSessionsByProfile.of(profileId).map(({ id }) => id);
  }

  /** Only once the service has ended them: after a failure they go on, and their tabs with them. */
  private removeTabsOf(sessionIds: readonly string[]) {
    const { db, panes } = this.runtime;
    for (const id of sessionIds) {
      panes.closeSessionTabs("browser", id);
      void db.delete("browser_tabs", "session_id = ?", [id]).catch(() => {});
    }
  }

  @action private noteRequest(computerId: string, request: BrowserRequest | null) {
    if (request) this.requests.set(computerId, request);
    else this.requests.delete(computerId);
  }

  @action private noteAvailability(spaceId: string, isAvailable: boolean) {
    if (isAvailable) this.verifyingSpaceId = spaceId;
    else if (this.verifyingSpaceId === spaceId) this.verifyingSpaceId = null;
  }
}

function requireStored(profileId: string): string {
  if (!profileId || profileId.startsWith(pseudoIdPrefix)) {
    throw new Error("Browser profile is not ready yet");
  }
  return profileId;
}
