/*
 * Adds the toolbar's panels and its menu to a page tab. One observable field names the open panel,
 * so opening one closes the other by itself, and the functions that open, close or toggle all go
 * through the same private steps. Commands from the menu take it away, by closing it or by putting
 * something else in its place, and leave the rest of the work to the panes, the settings, the
 * browser store or the finder.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import type { PanelRect } from "../../../types/overlay.ts";
import { formatShortcutDisplay } from "../../ground/shortcuts/shortcut-display.ts";
import { webStoreExtensionId } from "../extensions/web-store-id.ts";
import { PageTab } from "./page-tab.ts";

type ToolbarPanel = "menu" | "siteInfo" | "downloads" | "extensions" | "incognitoInfo" | "adblock";

export interface BrowserMenuItem {
  id: string;
  label: string;
  shortcut?: string;
  kind: "action" | "separator" | "zoom";
  available: boolean;
}

/** Of the panels at the toolbar of a page, one is open at most. */
export abstract class ToolbarTab extends PageTab {
  /**
   * A single field instead of a flag for each panel: two can't be open at once, and null means
   * none.
   */
  @observable private accessor openPanel: ToolbarPanel | null = null;
  /**
   * Held by reference, so a new place has to come as a new object. It is null unless the
   * extensions panel was opened with an anchor.
   */
  @observableRef accessor extensionsMenuAnchor: PanelRect | null = null;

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

  /**
   * These are arrow functions in fields so that they keep their tab when handed over as bare
   * callbacks.
   */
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
  /**
   * A missing anchor becomes null by the default in show, which also clears an earlier one.
   */
  readonly openExtensionsMenu = (anchor?: PanelRect) => this.show("extensions", anchor);
  readonly closeExtensionsMenu = () => this.hide("extensions");

  closeAllPanels() {
    this.show(null);
  }

  /**
   * The panels close even on a blank page, where no find bar follows.
   */
  override openFind(anchor?: PanelRect) {
    this.closeAllPanels();
    if (!this.isEmptyPage) super.openFind(anchor);
  }

  // ---- the menu

  @computed get menuItems(): BrowserMenuItem[] {
    const { bookmarks, locale } = this.runtime;
    // Read just so that MobX tracks it: the translated texts are not observable themselves, and
    // without this the computed list would stay in the old language after a switch.
    void locale.currentLocale;
    const bar = bookmarks.showBar ? t`Hide bookmarks` : t`Show bookmarks`;
    return [
      menuItem("newTab", t`New tab`, "mod+t"),
      menuItem("newIncognitoTab", t`New incognito tab`, "shift+mod+n"),
      separator("sep-1"),
      menuItem("history", t`History`),
      menuItem("toggleBookmarksBar", bar, "shift+mod+b"),
      menuItem("downloads", t`Downloads`),
      menuItem("extensions", t`Extensions`),
      menuItem("find", t`Find in page`, "mod+f"),
      separator("sep-2"),
      menuItem("discussWithAi", t`Discuss with AI`),
      { ...menuItem("zoom", t`Zoom`), kind: "zoom" },
      separator("sep-3"),
      {
        ...menuItem("addExtension", t`Add extension`),
        available: webStoreExtensionId(this.url) !== null,
      },
      menuItem("openDevTools", t`Open developer tools`, "shift+mod+i"),
      menuItem("settings", t`Settings`, "mod+comma"),
    ];
  }

  /**
   * Called with no argument it opens an ordinary tab, as incognito is then undefined.
   */
  openNewTabFromMenu({ incognito }: { incognito?: boolean } = {}) {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser", incognito } });
  }

  openHistoryTab() {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser-history" } });
  }

  openDownloadsFromMenu() {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser-downloads" } });
  }

  /**
   * Needs no closeMenu, because showing the extensions panel takes the place of the menu.
   */
  openExtensionsMenuFromMenu(anchor: PanelRect) {
    this.openExtensionsMenu(anchor);
  }

  /**
   * Here too the menu goes by itself, since openFind closes whatever panel is open.
   */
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
    // Panel and anchor change in one action, so that no observer sees the new panel with the old
    // anchor.
    this.openPanel = panel;
    this.extensionsMenuAnchor = anchor;
  }

  /**
   * Closes the panel only if it is the open one. With "downloads" open, a late closeMenu changes
   * nothing, so a panel that has been replaced can't take its successor down.
   */
  private hide(panel: ToolbarPanel) {
    if (this.openPanel === panel) this.show(null);
  }

  /**
   * With "menu" open, toggling "menu" gives null and closes it, while toggling "siteInfo" switches
   * over to that panel.
   */
  private toggle(panel: ToolbarPanel) {
    this.show(this.openPanel === panel ? null : panel);
  }
}

function menuItem(id: string, label: string, key?: string): BrowserMenuItem {
  // Keys are written in a neutral form such as "mod+t" and turned into display text here. Without
  // a key the item gets no shortcut field at all.
  const shortcut = key && formatShortcutDisplay(key);
  return { id, label, ...(shortcut && { shortcut }), kind: "action", available: true };
}

function separator(id: string): BrowserMenuItem {
  return { id, label: "", kind: "separator", available: true };
}
