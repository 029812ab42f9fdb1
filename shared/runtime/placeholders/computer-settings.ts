/*
 * Turns the synced rows of a space's computers into lists and maps for display, and remembers
 * which tree nodes are expanded. One `SpaceRows` feeds `displayComputers`, from which the online
 * entries, the lookup by id and the labels are computed. Live sessions are fetched from the
 * service on request, while terminals, browser tabs, profiles and the file tracking prompt stay
 * empty.
 */
import { action, computed, observable } from "mobx";
import type { SqlRow } from "../../sync/engine.ts";
import { selectSpaceComputers } from "../../sync/queries/computers.ts";
import type { ComputerInfo } from "../../tools/tool-call-badge.ts";
import { readJsonResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { namesById, SpaceRows } from "../sync/space-rows.ts";

/**
 * A route pattern: the names after the colons must match the keys of `param`, and `getLiveSession`
 * appends `/:sessionId` to it.
 */
export const LIVE_SESSIONS_ROUTE = "/spaces/:spaceId/computers/:computerId/live-sessions";

export interface LiveSessionRecord {
  sessionId?: string;
  url?: string;
  protocol?: string;
}

interface TerminalSessionRow {
  id: string;
  computer_id: string;
  cwd: string | null;
  shell: string | null;
}

type ComputerRow = SqlRow & ComputerInfo & { id: string };

export class ComputerSettingsPlaceholder extends EmptyModule {
  readonly treeExpanded = observable.map<string, boolean>();
  readonly fileTracking = {
    isPromptOpen: false,
    isPromptBusy: false,
    showPromptCancel: true,
    promptTitle: "",
    promptDescription: "",
    promptPrimaryLabel: "",
    promptCancelLabel: "",
    promptSecondaryLabel: "",
    async confirmPrompt(): Promise<void> {},
    closePrompt() {},
    async openApprovalSettings(): Promise<void> {},
  };
  readonly actions = {
    // Arrow function, so `this` stays the module even when a caller takes this function out of
    // `actions`.
    getLiveSession: (computerId: string, sessionId: string) =>
      this.getLiveSession(computerId, sessionId),
    async killTerminal(_id: string): Promise<void> {},
    async killDesktopSession(_sessionId: string): Promise<void> {},
    async killBrowserTab(_tabId: string): Promise<void> {},
  };
  readonly terminalSessions: readonly TerminalSessionRow[] = [];
  readonly browserTabs: readonly { id: string; url: string | null; title: string | null }[] = [];
  readonly browserProfiles: readonly { id: string; name: string; computer_id: string | null }[] =
    [];
  private readonly computers: SpaceRows;

  constructor(private readonly runtime: AppRuntime) {
    super();
    this.computers = new SpaceRows(runtime, selectSpaceComputers);
  }

  override close() {
    this.computers.close();
  }

  get displayComputers(): readonly ComputerRow[] {
    // A cast without a check at run time: it holds only while `selectSpaceComputers` yields the
    // columns that `ComputerInfo` names.
    return this.computers.rows as ComputerRow[];
  }

  /**
   * Any `connection_state` other than exactly `online` counts as offline.
   */
  @computed get entries(): { id: string; isOnline: boolean }[] {
    return this.displayComputers.map((row) => ({
      id: row.id,
      isOnline: row.connection_state === "online",
    }));
  }

  @computed get computerMap(): ReadonlyMap<string, ComputerInfo> {
    return new Map(this.displayComputers.map((row) => [row.id, row]));
  }

  @computed get computerLabelMap(): ReadonlyMap<string, string> {
    return namesById(this.displayComputers, "label");
  }

  /**
   * A key without a stored value falls back to `byDefault`. Since `??` skips only null and
   * undefined, a stored false is kept and a collapsed node stays collapsed.
   */
  isTreeExpanded(key: string, byDefault = true): boolean {
    return this.treeExpanded.get(key) ?? byDefault;
  }

  /**
   * Callers should pass the same `byDefault` as when reading: for a key not yet stored, default
   * true stores false, and default false stores true.
   */
  @action toggleTreeExpanded(key: string, byDefault = true) {
    this.treeExpanded.set(key, !this.isTreeExpanded(key, byDefault));
  }

  private async getLiveSession(
    computerId: string,
    sessionId: string,
  ): Promise<LiveSessionRecord | null> {
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    // The route needs a space id, so without an open space no request is sent.
    if (!spaceId) return null;
    const param = { spaceId, computerId, sessionId };
    return readJsonResponse(api.rpc.get(`${LIVE_SESSIONS_ROUTE}/:sessionId`, { param }));
  }
}
