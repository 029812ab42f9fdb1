/*
 * Holds one tab on another computer's screen and takes it from no session to a picture. The status
 * follows from the config and the failure. connect() sets up a reaction on it that creates a
 * session or looks for its stream, and what they find comes back through reset(), which swaps the
 * config and so moves the status on. The asynchronous steps remember the config object they began
 * with and drop their result once this.config is another one. dispose() stops the reaction.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, when } from "mobx";
import type { DesktopTabConfig } from "../../../types/tab-config.ts";
import { deepLinkPath } from "../../../url/build-deep-link.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { keywordsOf } from "../../workspace/palette/keywords.ts";
import type { PaletteAction } from "../../workspace/palette/palette-records.ts";
import type { AsksBeforeClosing, TabCloseConfirm } from "../../workspace/tabs/open-tab.ts";
import type { LiveSessionRecord } from "../panel/actions/session-actions.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import { sessionStatusText } from "../terminal/session-status-text.ts";

/** "creating" has no session yet, "connecting" one whose stream can't be opened yet. */
export type DesktopSessionStatus = "creating" | "connecting" | "ready" | "failed";

type Stream = Pick<LiveSessionRecord, "url" | "protocol">;

/** The screen of another computer as the panes hold it. */
export class DesktopTab implements AsksBeforeClosing {
  readonly type = "desktop";
  /**
   * This class replaces it as a whole: only the reference is observed, so a changed field would go
   * unnoticed, and the identity of the object tells a slow step that it is outdated.
   */
  @observableRef accessor config: DesktopTabConfig;
  @observable accessor pendingClose = false;
  /** What the user asked to see could not be brought to the front. */
  @observable accessor focusError: string | null = null;
  /** The view has a picture. */
  @observable private accessor isLoaded = false;
  @observable private accessor failure: string | null = null;
  /**
   * Set only when focusing went through, so after a failure the next noteLoaded() tries again.
   * reset() leaves it alone.
   */
  private hasFocusedTarget = false;
  /**
   * Also the mark that connect() has run. dispose() doesn't clear it, so a disposed tab can't be
   * connected again.
   */
  private stopFollowing: Disposer | undefined;

  constructor(
    readonly id: string,
    config: DesktopTabConfig,
    readonly runtime: AppRuntime,
  ) {
    this.config = config;
  }

  dispose() {
    this.stopFollowing?.();
  }

  // ---- what the tab is to its list

  get sessionId(): string | undefined {
    return this.config.sessionId;
  }

  get title(): string {
    const { computerLabel, display } = this.config;
    // An empty display drops out: "Blue" and ":1" give "Blue :1", "Blue" alone stays "Blue".
    return [computerLabel || t`Computer`, display].filter(Boolean).join(" ");
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`Live session`;
  }

  get tabIcon(): TabIcon {
    return { kind: "static", icon: "desktop-session" };
  }

  get shareableDeepLink(): string {
    const { computerId, sessionId } = this.config;
    const space = this.runtime.space.currentSpaceId;
    return deepLinkPath.desktop(computerId, { space, sessionId });
  }

  get actions(): PaletteAction[] {
    return [
      {
        id: "live-session:end",
        label: t`End`,
        sublabel: t`Live session`,
        iconName: "x",
        keywords: keywordsOf(t`live, session, desktop, screen, share, end, close, stop`),
        canExecute: () => Boolean(this.sessionId),
        onSelect: () => void this.endSession().catch(() => {}),
      },
    ];
  }

  // ---- what its view shows

  @computed get status(): DesktopSessionStatus {
    // The order counts: a failure wins over a url that the config still holds, and a url is enough
    // for "ready" whether or not there is a sessionId.
    if (this.error !== null) return "failed";
    const { sessionId, url } = this.config;
    if (url) return "ready";
    return sessionId ? "connecting" : "creating";
  }

  /** Only this tab will hear of the session. */
  get isStarting(): boolean {
    return this.stopFollowing !== undefined && this.status === "creating";
  }

  get error(): string | null {
    const { deviceComputerId } = this.runtime.computer;
    // The screen would show itself in itself.
    if (deviceComputerId && this.config.computerId === deviceComputerId) {
      return t`You can't view this computer's live session from itself.`;
    }
    return this.failure;
  }

  /** What the user waits for. */
  get statusText(): string {
    return sessionStatusText({
      lifecycle: this.status,
      computer: this.runtime.computerSettings.displayState(this.config.computerId),
      isLocal: false,
      what: "session",
      isLoaded: this.isLoaded,
    });
  }

  /** The stream is to be drawn, at first out of sight: it has no picture before it is. */
  get shouldMountStream(): boolean {
    return this.status === "ready";
  }

  get isShowingContent(): boolean {
    return this.status === "ready" && this.isLoaded;
  }

  get errorActionLabel(): string {
    return this.sessionId ? t`End` : t`Close`;
  }

  // ---- the way to the picture

  /** The tab is shown for the first time: from now on it starts and finds its session by itself. */
  connect() {
    // A second call finds the reaction in place and does nothing. The effect runs again only when
    // the text changes: "creating undefined" becoming "connecting s1" leads on to findStream(),
    // while a new config with the same status and session starts nothing.
    this.stopFollowing ??= reaction(
      () => `${this.status} ${this.sessionId}`,
      () => {
        if (this.status === "creating") void this.start();
        else if (this.status === "connecting") void this.findStream();
      },
      { fireImmediately: true },
    );
  }

  /** With a new session: what has failed may be gone. */
  @action retry() {
    // Leaves out sessionId, url, protocol and display, so the status falls back to "creating" and
    // the reaction asks for another session.
    const { computerId, computerLabel, focusTarget } = this.config;
    this.reset({ type: "desktop", computerId, computerLabel, focusTarget });
  }

  /** Somebody opens the same session again. */
  resetForOpen(config: DesktopTabConfig) {
    // What the new config leaves undefined or empty keeps its present value, so a url already held
    // isn't lost. The focus target stays that of the tab, even if the new config names another.
    this.reset({ ...this.config, ...definedFields(config), focusTarget: this.config.focusTarget });
  }

  /**
   * An action of its own, since start(), findStream() and loseStream() reach it after an await,
   * where no MobX action is open any more.
   */
  @action fail(reason: string) {
    this.failure = reason;
  }

  /** The session may go on at another address: it gets a new one when a member leaves the space. */
  async loseStream(reason: string) {
    const { config } = this;
    const panel = await this.runtime.computerSettings.openPanel().catch(() => null);
    // A retry or a reopening has replaced the config meanwhile, so this loss is no longer that of
    // the stream shown.
    if (this.config !== config) return;
    const stream = panel && this.streamIn(panel);
    // With "a" in the config and "b" in the row the tab moves to "b". The same url, no row or a
    // panel that didn't open ends in the failure.
    if (stream && stream.url !== config.url) this.reset({ ...config, ...stream });
    else this.fail(reason);
  }

  @action noteLoaded() {
    this.isLoaded = true;
    void this.focusTarget();
  }

  async runErrorAction(): Promise<void> {
    // Goes with errorActionLabel: "End" while there is a session, "Close" without one. A refusal
    // to end the session rejects to the caller.
    if (this.sessionId) await this.endSession();
    else this.runtime.panes.closeTabById(this.id, { force: true });
  }

  @action private reset(config: DesktopTabConfig) {
    // The view of the same stream stays, and tells of its picture once.
    this.isLoaded &&= this.shouldMountStream && config.url === this.config.url;
    // Both assignments have to follow the line above, which still reads the old failure and the
    // old url. With the config set first the two urls would always be equal, and a new stream
    // would count as loaded before it has a picture.
    this.failure = null;
    this.config = config;
  }

  private async start() {
    const { config, runtime } = this;
    const session = await runtime.liveSession.startSession(config.computerId).catch(() => null);
    // Writing now would put an outdated config back over the one that came in while this waited.
    if (this.config !== config) return;
    if (!session?.sessionId) {
      this.fail(t`Failed to create session`);
      return;
    }
    const { sessionId, display, url, protocol } = session;
    // If the url is still missing, the status becomes "connecting" and the reaction goes on with
    // findStream().
    this.reset({ ...config, sessionId, display: display || undefined, url, protocol });
  }

  private async findStream() {
    const { config, runtime } = this;
    try {
      const panel = await runtime.computerSettings.openPanel();
      const stream = await this.waitForStream(panel);
      if (this.config !== config) return;
      if (stream?.url) this.reset({ ...config, url: stream.url, protocol: stream.protocol });
      else this.fail(t`Live session is not ready to open yet`);
    } catch (thrown) {
      // A late error is dropped like a late result, or it would fail what was opened after it.
      if (this.config === config) {
        this.fail(failureText(thrown) || t`Failed to open live session`);
      }
    }
  }

  /** Its row may bring the address before the service is asked again. */
  private async waitForStream(panel: ComputerPanel): Promise<Stream | null> {
    const { computerId, sessionId = "" } = this.config;
    const findRow = () => this.streamIn(panel);
    // Holds at once if the row already has its url. The service is asked all the same, and the
    // first answer counts.
    const synced = when(() => findRow() !== null);
    try {
      return await Promise.race([
        panel.actions.sessions.waitForLiveSession(computerId, sessionId),
        synced.then(findRow),
      ]);
    } finally {
      // cancel() rejects a when() that still waits, and the empty catch keeps that quiet even if
      // the race was never set up. Without the cancel it would go on watching after the race is
      // decided.
      synced.catch(() => {});
      synced.cancel();
    }
  }

  private streamIn({ rows }: ComputerPanel): Stream | null {
    const { computerId, sessionId } = this.config;
    const row = rows.liveSessionsByComputer.of(computerId).find(({ id }) => id === sessionId);
    // A row without a url counts as none, so that waitForStream() keeps waiting for it.
    return row?.url ? { url: row.url, protocol: row.protocol ?? undefined } : null;
  }

  /** A target of another kind is in front as soon as the screen is seen. */
  private async focusTarget() {
    const { focusTarget: target } = this.config;
    if (!target || this.hasFocusedTarget) return;
    const { api, space } = this.runtime;
    const spaceId = space.currentSpaceId;
    try {
      // Thrown inside the try, so that a missing space reaches focusError the same way as a
      // refused request.
      if (!spaceId) throw new Error(t`Cannot focus target: missing space`);
      if (target.type === "browser-tab") {
        const param = { spaceId, browserTabId: target.browserTabId };
        const route = "/spaces/:spaceId/browsers/tabs/:browserTabId/focus";
        await expectOkResponse(api.rpc.post(route, { param }));
      }
      this.hasFocusedTarget = true;
      this.setFocusError(null);
    } catch (thrown) {
      this.setFocusError(failureText(thrown));
    }
  }

  @action private setFocusError(reason: string | null) {
    this.focusError = reason;
  }

  // ---- closing

  @action setPendingClose(isPending: boolean) {
    this.pendingClose = isPending;
  }

  getCloseConfirm(): TabCloseConfirm | null {
    if (!this.pendingClose) return null;
    const computerLabel = this.title;
    const stay = () => this.setPendingClose(false);
    const close = () => {
      stay();
      this.runtime.panes.closeTabById(this.id, { force: true });
    };
    // Asks for the end of the session only: unlike close(), it doesn't close the tab itself.
    const end = () => {
      stay();
      void this.endSession().catch(() => {});
    };
    return {
      title: t`Close live session?`,
      subtitle: t`This live session is still running on ${computerLabel}. Keep Running closes the tab but the session stays active. You can reopen it from Settings.`,
      options: [
        { id: "cancel", label: t`Cancel`, kind: "cancel", hotkey: "escape", run: stay },
        { id: "keep-running", label: t`Keep running`, kind: "default", run: close },
        {
          id: "end-session",
          label: t`End session`,
          kind: "destructive",
          hotkey: "enter",
          run: end,
        },
      ],
    };
  }

  private async endSession(): Promise<void> {
    const { computerId, sessionId } = this.config;
    if (sessionId) await this.runtime.liveSession.endSession(computerId, sessionId);
  }
}

/**
 * Drops undefined and empty fields, so that spreading the result over a config wipes nothing: {
 * computerId: "c", url: "" } becomes { computerId: "c" }. The cast hides that required fields may
 * be gone, so the result is no full config by itself.
 */
function definedFields(config: DesktopTabConfig): DesktopTabConfig {
  const fields = Object.entries(config).filter(([, value]) => value !== undefined && value !== "");
  return Object.fromEntries(fields) as unknown as DesktopTabConfig;
}
