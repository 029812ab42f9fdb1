import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, when } from "mobx";
import type { PanelRect } from "../../../types/overlay.ts";
import type { TabType } from "../../../types/tab-config.ts";
import { webStoreExtensionId } from "../../../url/web-store.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { openBlankPage } from "../pages/open-blank-page.ts";
import { PageTab } from "./page-tab.ts";

type ToolbarPanel = "menu" | "siteInfo" | "downloads" | "extensions" | "incognitoInfo" | "adblock";

export interface BrowserMenuItem {
  id: string;
  label: string;
  /** In symbols, as in "⇧⌘F". */
  shortcut?: string;
  kind: "action" | "separator" | "zoom";
  available: boolean;
}

/** Of the panels at the toolbar of a page, one is open at most. */
export abstract class ToolbarTab extends PageTab {
  @observable private accessor openPanel: ToolbarPanel | null = null;
  @observableRef accessor extensionsMenuAnchor: PanelRect | null = null;
  /** Of the open panel. */
  private readonly disposers = new Disposers();

  dispose() {
    this.disposers.dispose();
  }

  get hasOpenPanel(): boolean {
    return this.openPanel !== null;
  }

  get menuOpen(): boolean {
    return this.openPanel === "menu";
  }

  get siteInfoOpen(): boolean {
    return this.openPanel === "siteInfo";
  }

  get downloadsPanelOpen(): boolean {
    return this.openPanel === "downloads";
  }

  get extensionsMenuOpen(): boolean {
    return this.openPanel === "extensions";
  }

  get incognitoInfoOpen(): boolean {
    return this.openPanel === "incognitoInfo";
  }

  get adblockShieldOpen(): boolean {
    return this.openPanel === "adblock";
  }

  readonly openMenu = () => this.show("menu");
  readonly closeMenu = () => this.hide("menu");
  readonly toggleMenu = () => this.toggle("menu");
  readonly openSiteInfo = () => this.show("siteInfo");
  readonly closeSiteInfo = () => this.hide("siteInfo");
  readonly toggleSiteInfo = () => this.toggle("siteInfo");
  readonly openDownloadsPanel = () => this.show("downloads");
  readonly closeDownloadsPanel = () => this.hide("downloads");
  readonly toggleDownloadsPanel = () => this.toggle("downloads");
  readonly openIncognitoInfo = () => this.show("incognitoInfo");
  readonly closeIncognitoInfo = () => this.hide("incognitoInfo");
  readonly toggleIncognitoInfo = () => this.toggle("incognitoInfo");
  readonly openAdblockShield = () => this.show("adblock");
  readonly closeAdblockShield = () => this.hide("adblock");
  readonly toggleAdblockShield = () => this.toggle("adblock");
  readonly openExtensionsMenu = (anchor?: PanelRect) => this.show("extensions", anchor);
  readonly closeExtensionsMenu = () => this.hide("extensions");

  closeAllPanels() {
    this.show(null);
  }

  override openFind(anchor?: PanelRect) {
    this.closeAllPanels();
    if (!this.isEmptyPage) super.openFind(anchor);
  }

  // ---- the menu

  @computed get menuItems(): BrowserMenuItem[] {
    const { bookmarks, session } = this.runtime;
    const isUser = session.isLoggedInAsUser;
    const ifOffered = (type: TabType) => ({ available: this.runtime.canOpenTab(type) });
    const bar = bookmarks.showBar ? t`Hide bookmarks` : t`Show bookmarks`;
    return [
      menuItem("newTab", t`New tab`, "⌘T"),
      menuItem("newIncognitoTab", t`New incognito tab`, "⇧⌘N"),
      separator("sep-1"),
      { ...menuItem("history", t`History`), ...ifOffered("browser-history") },
      menuItem("toggleBookmarksBar", bar, "⇧⌘B"),
      { ...menuItem("downloads", t`Downloads`), ...ifOffered("browser-downloads") },
      // None runs in a private page.
      { ...menuItem("extensions", t`Extensions`), available: !this.incognito },
      menuItem("find", t`Find in page`, "⌘F"),
      separator("sep-2"),
      // The AI can't see a private page.
      { ...menuItem("discussWithAi", t`Discuss with AI`), available: isUser && !this.incognito },
      { ...menuItem("zoom", t`Zoom`), kind: "zoom" },
      separator("sep-3"),
      {
        ...menuItem("addExtension", t`Add extension`),
        available: !this.incognito && webStoreExtensionId(this.url) !== null,
      },
      menuItem("openDevTools", t`Open developer tools`, "⇧⌘I"),
      { ...menuItem("settings", t`Settings`, "⌘,"), available: isUser },
    ];
  }

  openNewTabFromMenu({ incognito }: { incognito?: boolean } = {}) {
    this.closeMenu();
    void openBlankPage(this.runtime, { incognito });
  }

  openHistoryTab() {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser-history" } });
  }

  openDownloadsFromMenu() {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser-downloads" } });
  }

  openExtensionsMenuFromMenu(anchor: PanelRect) {
    this.openExtensionsMenu(anchor);
  }

  openFindFromMenu(bounds: PanelRect) {
    this.openFind(bounds);
  }

  openDevToolsFromMenu() {
    this.closeMenu();
    this.browser.openDevTools(this.browserTabId);
  }

  openSettingsTab() {
    this.closeMenu();
    this.runtime.settings.open();
  }

  // ---- steps of these

  @action private show(panel: ToolbarPanel | null, anchor: PanelRect | null = null) {
    this.disposers.dispose();
    this.openPanel = panel;
    this.extensionsMenuAnchor = anchor;
    if (panel) this.followUser(panel);
  }

  /** A panel goes when the user does: to another tab, into the page, or from the site that it is about. */
  private followUser(panel: ToolbarPanel) {
    const { browser, browserTabId, runtime } = this;
    const isAboutSite = panel === "siteInfo" || panel === "adblock";
    const close = () => this.closeAllPanels();
    this.disposers.add(
      when(() => !runtime.panes.isTabShown(this.id), close),
      reaction(() => isAboutSite && this.url, close),
      reaction(
        () => browser.focusedBrowserTabId === browserTabId,
        (isInPage) => isInPage && close(),
      ),
    );
  }

  private hide(panel: ToolbarPanel) {
    if (this.openPanel === panel) this.show(null);
  }

  private toggle(panel: ToolbarPanel) {
    this.show(this.openPanel === panel ? null : panel);
  }
}

function menuItem(id: string, label: string, shortcut?: string): BrowserMenuItem {
  return { id, label, ...(shortcut && { shortcut }), kind: "action", available: true };
}

function separator(id: string): BrowserMenuItem {
  return { id, label: "", kind: "separator", available: true };
}
