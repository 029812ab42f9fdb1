import { action, computed, observableRef } from "mobx";
import type { OmniboxBridge } from "../../../types/extension-bridge.ts";
import type { ExtensionCommand, SiteAccessMode } from "../../../types/extensions.ts";
import type { PanelRect } from "../../../types/overlay.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { BrowserStore } from "../pages/browser-store.ts";
import type { ActionLooks } from "./action-looks.ts";
import { ExtensionPreferencesStore } from "./extension-preferences-store.ts";
import type { SidePanels } from "./side-panels.ts";

/** The button of an installed extension. */
export interface InstalledExtensionAction {
  /** Of its row. */
  browserExtensionId: string;
  /** As its store has it. */
  extensionId: string;
  title: string;
  iconUrl?: string | null;
  hasPopup: boolean;
  optionsPath?: string | null;
  homepageUrl?: string | null;
  commands?: readonly ExtensionCommand[];
  /** Begins a text for it in the address field. */
  keyword?: string;
}

export interface ExtensionAction extends InstalledExtensionAction {
  iconUrl: string | null;
  pinned: boolean;
  siteAccessMode: SiteAccessMode;
  allowedSites: string[];
}

/** What the user is asked before an extension is installed. */
export interface ExtensionInstallState {
  extensionId: string;
  name: string;
  version: string;
  description?: string | null;
  iconDataUrl?: string | null;
  permissions: string[];
  hostPermissions: string[];
  requiresHostAcknowledgement: boolean;
  browserTabId: string | null;
  loading: boolean;
  installing: boolean;
  errorText: string | null;
  /** It can't run here, whatever the user wants. */
  isRefused?: boolean;
}

/** What a browser keeps of its extensions. Here none can be installed. */
export class BrowserExtensionsLayer extends BrowserStore {
  readonly extensionPreferences: ExtensionPreferencesStore;
  @observableRef accessor extensionInstallState: ExtensionInstallState | null = null;
  /** Null until the space has an extension, as what follows. */
  @observableRef accessor sidePanels: SidePanels | null = null;
  @observableRef accessor actionLooks: ActionLooks | null = null;
  /** Where the extensions hear what is typed behind their keywords. */
  readonly omnibox: OmniboxBridge | null = null;
  @observableRef private accessor installedActions: readonly InstalledExtensionAction[] = [];

  constructor(runtime: AppRuntime) {
    super(runtime);
    this.extensionPreferences = new ExtensionPreferencesStore(runtime);
  }

  override close() {
    this.extensionPreferences.close();
  }

  @computed get extensionActions(): ExtensionAction[] {
    const { extensionPreferences: preferences } = this;
    return this.installedActions.map((installed) => ({
      ...installed,
      iconUrl: installed.iconUrl ?? null,
      pinned: preferences.isPinned(installed.browserExtensionId),
      siteAccessMode: preferences.siteAccessModeFor(installed.browserExtensionId),
      allowedSites: preferences.allowedSitesFor(installed.browserExtensionId),
    }));
  }

  @action setExtensionActions(actions: readonly InstalledExtensionAction[]) {
    this.installedActions = actions;
  }

  pinnedExtensionActionsForUrl(_url: string): ExtensionAction[] {
    return this.extensionActions.filter(({ pinned }) => pinned);
  }

  isExtensionAllowedOnUrl(browserExtensionId: string, url: string): boolean {
    const { extensionPreferences: preferences } = this;
    const mode = preferences.siteAccessModeFor(browserExtensionId);
    if (mode !== "this-site") return mode === "all-sites";
    const origin = webOriginOf(url);
    return origin !== null && preferences.allowedSitesFor(browserExtensionId).includes(origin);
  }

  setExtensionPinned(browserExtensionId: string, isPinned: boolean): Promise<void> {
    return this.extensionPreferences.setPinned(browserExtensionId, isPinned);
  }

  async setExtensionSiteAccessMode(
    browserExtensionId: string,
    mode: SiteAccessMode,
    url?: string | null,
  ): Promise<void> {
    const { extensionPreferences: preferences } = this;
    if (mode === "this-site" && url) {
      const origin = webOriginOf(url);
      if (origin) await preferences.allowSite(browserExtensionId, origin);
      return;
    }
    if (mode === "on-click") await preferences.setAllowedSites(browserExtensionId, []);
    await preferences.setSiteAccessMode(browserExtensionId, mode);
  }

  /** Opens what the extension shows beside its button, or closes it. */
  async toggleExtensionPopup(
    _browserTabId: string,
    _browserExtensionId: string,
    _anchor: PanelRect,
  ): Promise<void> {}

  /** The menu of its button, at a point of the window. */
  async showExtensionActionContextMenu(_request: {
    browserTabId: string;
    browserExtensionId: string;
    x: number;
    y: number;
  }): Promise<void> {}

  @action setExtensionInstallState(state: ExtensionInstallState) {
    this.extensionInstallState = state;
  }

  @action clearExtensionInstallState() {
    this.extensionInstallState = null;
  }

  /** For the menu of a tab that shows an extension's page in the store. */
  openExtensionInstallPrompt(_browserTabId: string, _url: string) {}
  confirmExtensionInstall() {}
  cancelExtensionInstall() {}
}

function webOriginOf(url: string): string | null {
  const parsed = URL.parse(url);
  return parsed && /^https?:$/.test(parsed.protocol) ? parsed.origin : null;
}
