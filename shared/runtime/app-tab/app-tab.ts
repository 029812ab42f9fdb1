/*
 * Holds an app's tab, at first from its saved config alone and later with the open app itself. The
 * class of the open app is imported only as a type; the view passes it to `open`, and the tab
 * keeps it so that `setApp` can open another app without the view. Title, view mode and actions
 * ask the open app first and fall back on what the tab knows.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import type { AppTabConfig } from "../../types/tab-config.ts";
import { deepLinkPath } from "../../url/build-deep-link.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { TabIcon } from "../icons/tab-icon.ts";
import type { PaletteAction } from "../palette/palette-records.ts";
import type { OpenApp } from "./open-app.ts";

type OpenAppClass = new (...args: ConstructorParameters<typeof OpenApp>) => OpenApp;

type AppViewMode = NonNullable<AppTabConfig["viewMode"]>;
type AppContentSection = NonNullable<AppTabConfig["contentSection"]>;

/**
 * Also the base for an issue, which replaces the status and the error but leaves the address null.
 */
const notLoaded = { loadStatus: "idle", currentUrl: null, lastError: null };

/** An app as the panes hold it. Until it is first shown it is only a name and an icon. */
export class AppTab {
  readonly type = "app";
  @observableRef accessor content: OpenApp | null = null;
  @observable accessor appId: string;
  @observable accessor contentSection: AppContentSection;
  @observable private accessor givenName: string;
  @observable private accessor iconUrl: string | null | undefined;
  /** Null until the user or a link chooses one. */
  @observable private accessor chosenViewMode: AppViewMode | null;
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
    this.contentSection = config.contentSection ?? "overview";
  }

  dispose() {
    this.content?.close();
  }

  @computed get title(): string {
    // The open app's own name wins over the given one, and an empty given name falls back to the
    // general word.
    return this.content?.data.name ?? (this.givenName || t`App`);
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return t`App`;
  }

  get tabIcon(): TabIcon {
    const { appId, iconUrl = null, title } = this;
    return { kind: "app", appId, appName: title, iconUrl };
  }

  /** Its page, or what it is made of. */
  get viewMode(): AppViewMode {
    // Without a page there is nothing to preview, so the choice is passed over. It is kept,
    // though, and counts again once there is a page.
    return this.content?.isWithoutPage ? "manage" : (this.chosenViewMode ?? "preview");
  }

  get actions(): PaletteAction[] {
    return this.content?.commands(this) ?? [];
  }

  get shareableDeepLink(): string {
    return deepLinkPath.app(this.appId, { view: "build" });
  }

  get config(): AppTabConfig {
    // Takes `chosenViewMode` and not `viewMode`, so that a view which was merely the default or
    // forced isn't saved as a choice.
    const { appId, chosenViewMode, contentSection, iconUrl, spaceId, title } = this;
    return {
      type: "app",
      spaceId,
      appId,
      appName: title,
      iconUrl,
      viewMode: chosenViewMode ?? undefined,
      contentSection,
    };
  }

  /** What the agent learns of the page that it has opened. */
  get preview() {
    const { content } = this;
    if (!content) return { view: notLoaded };
    const { issue, preview } = content;
    // An issue of the app hides the state of its page. Title "No start" and description "Port is
    // taken" give the error "No start. Port is taken".
    if (!issue) return { view: preview.view };
    const lastError = `${issue.title}. ${issue.description}`;
    return { view: { ...notLoaded, loadStatus: "error", lastError } };
  }

  /** Its view, which shows it first, brings the code along. */
  @action open(App: OpenAppClass) {
    // Opening again changes nothing, so a view may call this whenever it is shown.
    if (this.content) return;
    this.App = App;
    this.content = new App(this.runtime, this.id, this.spaceId, this.appId);
    this.content.init();
  }

  /** The app that the tab shows goes on as it is. Of another one nothing stays. */
  @action setApp(appId: string, appName: string, iconUrl?: string | null) {
    // For the same app an empty name or an undefined icon means no change, while a null icon
    // removes the old one.
    if (appName) this.givenName = appName;
    if (iconUrl !== undefined) this.iconUrl = iconUrl;
    if (appId === this.appId) return;
    // For another app the values are taken even when empty: after "icon.png", a call without an
    // icon leaves undefined.
    this.givenName = appName;
    this.iconUrl = iconUrl;
    this.appId = appId;
    this.chosenViewMode = null;
    this.contentSection = "overview";
    this.content?.close();
    // `open` returns early while there is content and reads `appId`, so both must be changed
    // before it is called.
    this.content = null;
    if (this.App) this.open(this.App);
  }

  @action setContentSection(section: AppContentSection) {
    this.contentSection = section;
  }

  @action setViewMode(viewMode: AppViewMode) {
    this.chosenViewMode = viewMode;
  }
}
