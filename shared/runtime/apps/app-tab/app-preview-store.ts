import { action, compareStructural, computed, observable, reaction, runInAction } from "mobx";
import { expectOkResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { startObstacle } from "./app-issue.ts";
import { AppWebView, isGatewayStatus } from "./app-web-view.ts";
import { mayLeaveApp } from "./may-leave-app.ts";
import { NativeAppPage } from "./native-app-page.ts";
import type { OpenApp } from "./open-app.ts";
import { PreviewAccess } from "./preview-access.ts";
import {
  previewAutoStartIntent,
  setAppPreviewDesiredState,
  stopAppPreviewRows,
} from "./preview-intent.ts";
import type { RunningApp } from "./preview-issue.ts";

/** States in which something runs on the computer, or is about to. */
const activeStates: unknown[] = ["waking", "cloning", "installing", "starting", "running"];

const maxWakes = 3;
const wakeIntervalMs = 20_000;

/**
 * The running draft of an app. What is wanted of it is written into its rows, and the computer acts on that; all else
 * follows from what the rows say, so every window shows the same.
 */
export class AppPreviewStore {
  readonly view = new AppWebView();
  /** Null where its page can only be a frame in this one. */
  readonly nativePage: NativeAppPage | null;
  readonly access: PreviewAccess;
  /** The computer has the page, or had it a moment ago: what is typed there outlasts an absence of the computer. */
  @observable accessor hasPage = false;
  /** Each number stands for a page that is loaded anew. */
  @observable accessor pageKey = 0;
  @observable accessor hasFailedToStart = false;
  /** The way to the computer has failed, and the preview starts anew for that. */
  @observable accessor isWaking = false;
  /** What was done with the apps that run in place of this one. */
  private readonly otherApps = observable.map<string, "stopping" | "stopped">();
  private wakes = 0;
  private lastWakeAt = 0;
  private readonly disposers = new Disposers();

  constructor(private readonly app: OpenApp) {
    this.access = new PreviewAccess(app, () => this.wantsRunning);
    const { appViews, panes } = app.runtime;
    this.nativePage =
      appViews &&
      new NativeAppPage(appViews, app.tab.id, this.view, {
        get name() {
          return app.name;
        },
        get partition() {
          return previewPartition(app);
        },
        activatePane: () => panes.setActivePane("work"),
      });
  }

  init() {
    this.access.init();
    this.disposers.add(
      reaction(
        () => ({ wantsRunning: this.wantsRunning, state: this.observedState }),
        (now) => this.followRow(now),
        { fireImmediately: true, equals: compareStructural },
      ),
      reaction(
        () => this.view.loadStatus === "error" && this.view.httpStatus,
        (status) => {
          if (status) this.handleHttpError(status);
        },
      ),
      reaction(
        () => this.app.runtime.syncStatus.connectionOutageConfirmed,
        (isOut) => {
          const { httpStatus, loadStatus } = this.view;
          if (!isOut && loadStatus === "error" && httpStatus === null) this.view.reload();
        },
      ),
      reaction(
        () => this.recoverableError,
        (error) => {
          if (error) void this.restart();
        },
        { fireImmediately: true },
      ),
      reaction(
        () => this.startsByItself,
        (starts) => {
          if (starts) void this.start().catch(() => {});
        },
        { fireImmediately: true },
      ),
      reaction(
        () => this.waitsForComputer,
        (waits) => {
          if (waits) void this.restart();
        },
        { fireImmediately: true },
      ),
    );
  }

  /** The tab says what becomes of a page of its own. */
  close() {
    this.disposers.dispose();
    this.access.close();
    this.nativePage?.leave();
    this.view.reset();
  }

  get wantsRunning(): boolean {
    return this.read("desired_state") === "running";
  }

  get observedState(): string | null {
    return this.read("observed_state");
  }

  get isStopping(): boolean {
    return this.read("desired_state") === "stopped" && activeStates.includes(this.observedState);
  }

  /** Nobody has looked at the app for a while. */
  get isAutoPaused(): boolean {
    return !this.wantsRunning && this.read("idle_stop_reason") === "inactivity";
  }

  /** The page to show. */
  get url(): string | null {
    return this.hasPage ? this.access.url : null;
  }

  get isLoaded(): boolean {
    return this.url !== null && this.view.loadStatus === "ready";
  }

  /** Why the page does not show though the app runs. */
  get loadError(): string | null {
    return this.view.loadStatus === "error" && !this.isWaking ? this.view.lastError : null;
  }

  /** The apps that still run in place of this one. */
  get runningApps(): readonly RunningApp[] {
    const { slotsFull } = this.app.data;
    return (slotsFull?.runningApps ?? []).filter(
      ({ appId }) => this.otherApps.get(appId) !== "stopped",
    );
  }

  isStoppingApp(appId: string): boolean {
    return this.otherApps.get(appId) === "stopping";
  }

  async start(): Promise<void> {
    const { app } = this;
    if (!app.hasContent || app.data.repoMissing) return;
    const obstacle = startObstacle(app);
    if (obstacle?.showComputerPicker) return app.cloneAndStart();
    if (this.wantsRunning) return;
    this.forgetFailures();
    if (!obstacle) await setAppPreviewDesiredState(app, "running");
  }

  async stop(): Promise<void> {
    if (!(await this.mayLeave())) return;
    this.forgetFailures();
    await setAppPreviewDesiredState(this.app, "stopped");
  }

  /** Also one that has failed, for which the service has to be asked. */
  async restart(): Promise<void> {
    const { appId, runtime, spaceId } = this.app;
    if (!this.app.hasContent) return;
    this.forgetFailures();
    this.loadAnew();
    try {
      await setAppPreviewDesiredState(this.app, "running");
      const request = { param: { spaceId, appId } };
      await expectOkResponse(runtime.api.rpc.post("/spaces/:spaceId/apps/:appId/start", request));
    } catch {
      runInAction(() => {
        this.hasFailedToStart = true;
      });
    }
  }

  /** The page answers only while its computer does. */
  async refresh(): Promise<void> {
    if (!(await this.mayLeave())) return;
    if (this.observedState === "running") this.view.reload();
    else await this.restart();
  }

  /** Makes room for this app. */
  async stopRunningApp(appId: string): Promise<void> {
    runInAction(() => this.otherApps.set(appId, "stopping"));
    const hasStopped = await stopAppPreviewRows(this.app.runtime, appId).catch(() => false);
    runInAction(() => {
      if (hasStopped) this.otherApps.set(appId, "stopped");
      else this.otherApps.delete(appId);
    });
  }

  /** What the user asks for may be waked for as often as at first. */
  async retryLoad(): Promise<void> {
    this.wakes = 0;
    this.lastWakeAt = 0;
    await this.restart();
  }

  /** An app that was never tried, or only paused, runs as soon as somebody looks at it. */
  @computed get startsByItself(): boolean {
    const { app } = this;
    const { appId, data, runtime, tab } = app;
    const isReady = !data.driveLoading && !data.runtimeLoading && app.hasContent && app.canPreview;
    if (!isReady || data.hasLostRows || tab.mockMode || app.issue) return false;
    if (!runtime.panes.isTabShown(tab.id)) return false;
    return previewAutoStartIntent(appId, data.runtimeRows) !== null;
  }

  /** It ran when its computer was stopped. Whoever looks at it wakes that, unless the page is still open. */
  @computed private get waitsForComputer(): boolean {
    const { data, runtime, tab } = this.app;
    const isAwaited = this.wantsRunning && !this.hasPage && runtime.panes.isTabShown(tab.id);
    const { checkoutComputerId } = data;
    if (!isAwaited || !checkoutComputerId || tab.mockMode) return false;
    if (this.observedState !== "stopped") return false;
    return runtime.computerSettings.displayState(checkoutComputerId) === "stopped";
  }

  /** Differs with each report of the computer, so that each is answered once. */
  @computed private get recoverableError(): string | null {
    const { canPreview, data, details } = this.app;
    const error = canPreview && data.recoverablePreviewError;
    return error ? `${details.uiRow?.id}:${this.read("observed_at")}:${error}` : null;
  }

  @action private followRow({
    wantsRunning,
    state,
  }: {
    wantsRunning: boolean;
    state: string | null;
  }) {
    if (!wantsRunning || state === "error") {
      this.hasPage = false;
      this.nativePage?.close();
      if (!wantsRunning) this.access.renew();
    } else if (state === "running") {
      if (this.isWaking || this.view.loadStatus === "error") this.loadAnew();
      this.hasPage = true;
      this.isWaking = false;
      this.wakes = 0;
      this.lastWakeAt = 0;
    }
  }

  @action private handleHttpError(status: number) {
    const canTryAgain = this.wakes < maxWakes;
    if (canTryAgain && (status === 401 || status === 403)) {
      this.wakes++;
      return this.loadAnew();
    }
    this.isWaking = canTryAgain && isGatewayStatus(status) && this.observedState !== "running";
    const now = Date.now();
    if (!this.isWaking || now - this.lastWakeAt < wakeIntervalMs) return;
    this.wakes++;
    this.lastWakeAt = now;
    void this.restart();
  }

  @action private loadAnew() {
    this.pageKey++;
    this.access.renew();
  }

  @action private forgetFailures() {
    this.app.data.suppressPreviewErrors();
    this.hasFailedToStart = false;
    this.otherApps.clear();
  }

  private mayLeave(): Promise<boolean> {
    const { runtime, tab } = this.app;
    return mayLeaveApp(runtime, tab.id);
  }

  private read(column: string): string | null {
    const { data, details } = this.app;
    const value = details.uiRow && data.newest(details.uiRow, column);
    return value ? String(value) : null;
  }
}

/** Apps of a space share cookies and storage, but with no other space, and with nobody else's. */
function previewPartition({ runtime: { env, session }, spaceId }: OpenApp): string {
  return `persist:tovane-${env}-app-${spaceId}-${session.user?.id}`;
}
