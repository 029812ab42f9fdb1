import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { attempt } from "../../../attempt.ts";
import type { AppTabConfig } from "../../../types/tab-config.ts";
import { deepLinkPath } from "../../../url/build-deep-link.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { TabIcon } from "../../ground/icons/tab-icon.ts";
import { narrowed } from "../../ground/stores/narrowed.ts";
import type { PaletteAction } from "../../workspace/palette/palette-records.ts";
import { mayLeaveApp } from "./may-leave-app.ts";
import type { OpenApp } from "./open-app.ts";
import type { AppReviewMock } from "./review/app-review-mock.ts";

type OpenAppClass = new (...args: ConstructorParameters<typeof OpenApp>) => OpenApp;

type AppViewMode = NonNullable<AppTabConfig["viewMode"]>;
type AppContentSection = NonNullable<AppTabConfig["contentSection"]>;

const notLoaded = { loadStatus: "idle", currentUrl: null, lastError: null };

/** An app as the panes hold it. Until it is first shown it is only a name and an icon. */
export class AppTab {
  readonly type = "app";
  @observableRef accessor content: OpenApp | null = null;
  /** Only there where sample states are offered. */
  @observableRef accessor review: AppReviewMock | null = null;
  @observable accessor appId: string;
  @observable accessor contentSection: AppContentSection;
  @observable private accessor givenName: string;
  @observable private accessor iconUrl: string | null | undefined;
  /** Null until the user or a link chooses one. */
  @observable private accessor chosenViewMode: AppViewMode | null;
  /** Counts until the samples are there. */
  @observable private accessor savedMockMode: string | null;
  private readonly spaceId: string;
  private App: OpenAppClass | null = null;

  constructor(
    readonly id: string,
    config: AppTabConfig,
    private readonly runtime: AppRuntime,
  ) {
    this.spaceId = config.spaceId;
    this.appId = config.appId;
    this.givenName = config.appName;
    this.iconUrl = config.iconUrl;
    this.chosenViewMode = config.viewMode ?? null;
    this.savedMockMode = (this.offersSamples && config.mockMode) || null;
    this.contentSection = config.contentSection ?? "overview";
  }

  dispose() {
    this.closeApp();
  }

  /** The desktop program keeps its page for when the tab is there again. */
  letGo() {
    this.content?.close();
  }

  mayLeave(): Promise<boolean> {
    return mayLeaveApp(this.runtime, this.id);
  }

  @computed get title(): string {
    return this.content?.data.name ?? (this.givenName || t`App`);
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`App`;
  }

  get tabIcon(): TabIcon {
    const { appId, title } = this;
    // Where the icon shows beside this page, nobody knows the drive.
    const known = narrowed(() => this.runtime.drive.data.driveItemIconMap.get(appId));
    return { kind: "app", appId, appName: title, iconUrl: this.iconUrl ?? known ?? null };
  }

  get offersSamples(): boolean {
    return this.runtime.env !== "prod";
  }

  get mockMode(): string | null {
    return this.review ? this.review.mode : this.savedMockMode;
  }

  /** What the user sees: the app itself, or a sample in its place. */
  get shownApp(): OpenApp | null {
    return this.review?.sample ?? this.content;
  }

  /** Its page, or what it is made of. */
  get viewMode(): AppViewMode {
    return this.shownApp?.isWithoutPage ? "manage" : (this.chosenViewMode ?? "preview");
  }

  get actions(): PaletteAction[] {
    return this.shownApp?.commands(this) ?? [];
  }

  get shareableDeepLink(): string {
    return deepLinkPath.app(this.appId, { view: "build" });
  }

  get config(): AppTabConfig {
    const { appId, chosenViewMode, contentSection, iconUrl, mockMode, spaceId, title } = this;
    return {
      type: "app",
      spaceId,
      appId,
      appName: title,
      iconUrl,
      mockMode: mockMode ?? undefined,
      viewMode: chosenViewMode ?? undefined,
      contentSection,
    };
  }

  /** What the agent learns of the page that it has opened. */
  get preview() {
    const { content } = this;
    if (!content) return { view: notLoaded };
    const lastError = content.missingPageReason;
    if (lastError === null) return { view: content.preview.view };
    return { view: { ...notLoaded, loadStatus: "error", lastError } };
  }

  /** Its page may hold what somebody typed. */
  get isUsed(): boolean {
    return this.content?.preview.view.isUsed ?? false;
  }

  /** A release may take its row away for a moment. */
  shouldExist(): boolean {
    return this.content?.draft.isPublishing ?? false;
  }

  /** Its view, which shows it first, brings the code along. */
  @action open(App: OpenAppClass) {
    if (this.content) return;
    this.App = App;
    this.content = new App(this.runtime, this, this.spaceId, this.appId);
    this.content.init();
  }

  /** Their switcher brings the samples along. */
  @action openReview(Review: new (app: OpenApp) => AppReviewMock) {
    const { content, savedMockMode } = this;
    if (!content || this.review) return;
    const review = new Review(content);
    // A state that was saved by another version may be unknown here.
    if (savedMockMode) attempt(() => review.setMode(savedMockMode));
    this.review = review;
  }

  /** The app that the tab shows goes on as it is. Of another one nothing stays. */
  @action setApp(appId: string, appName: string, iconUrl?: string | null) {
    if (appName) this.givenName = appName;
    if (iconUrl !== undefined) this.iconUrl = iconUrl;
    if (appId === this.appId) return;
    this.givenName = appName;
    this.iconUrl = iconUrl;
    this.appId = appId;
    this.chosenViewMode = null;
    this.contentSection = "overview";
    this.savedMockMode = null;
    this.review = null;
    this.closeApp();
    this.content = null;
    if (this.App) this.open(this.App);
  }

  private closeApp() {
    this.content?.close();
    // Its page may be there though this one, loaded anew, has not shown it yet.
    void this.runtime.appViews?.destroyView({ tabId: this.id });
  }

  @action setContentSection(section: AppContentSection) {
    this.contentSection = section;
  }

  @action setViewMode(viewMode: AppViewMode) {
    this.chosenViewMode = viewMode;
  }
}
