import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { openBlankPage } from "#shared/runtime/browser/pages/open-blank-page.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import { COMPOSER_SCOPE } from "../../composer/composer-scope.ts";

/** What the window's keys and the application menu do. One that answers false leaves its key to others. */
export class WindowCommands {
  constructor(private readonly runtime: AppRuntime) {}

  closeCurrentTab() {
    const { panes } = this.runtime;
    if (panes.appSurfaceOpen) return panes.closeAppSurfaces();
    const { tabs } = panes.activePane;
    if (tabs.hasMultiSelection) tabs.closeSelectedTabs();
    else if (tabs.activeTabId) tabs.closeTab(tabs.activeTabId);
  }

  reopenTab() {
    void this.runtime.recentlyClosed.restoreLast();
  }

  stepTab(direction: "prev" | "next") {
    if (this.isHeld) return false;
    const { tabs } = this.paneWithStrip;
    if (tabs.navigateVisual(direction)) this.enterStrip();
    return true;
  }

  selectTab(position: number) {
    if (this.isHeld) return false;
    const { tabs } = this.paneWithStrip;
    if (!tabs.selectVisualPosition(position)) return false;
    this.enterStrip();
    return true;
  }

  clearTabSelection(): boolean {
    const { tabs } = this.runtime.panes.activePane;
    if (!tabs.hasMultiSelection) return false;
    tabs.clearTabSelection();
    return true;
  }

  /** With a file in view the browser's own dialog stays away, whether there is anything to save or not. */
  saveDirtyFileTab(): boolean {
    const { panes } = this.runtime;
    const files = panes.all.flatMap(({ activeTab: tab }) =>
      tab?.type === "file" && panes.isTabShown(tab.id) ? tab : [],
    );
    void files.find(({ content }) => !content.readOnly && content.isDirty)?.save();
    return files.length > 0;
  }

  cycleThreadMode(): boolean {
    const tab = this.shownTab;
    if (tab?.type === "thread") tab.composerStore?.cycleMode();
    else if (tab?.type === "new") tab.cycleThreadMode();
    else return false;
    return true;
  }

  /**
   * In the box of a new tab, which shows it, the key is about what is typed there. Anywhere else an address would be
   * typed next that is meant to be private.
   */
  goIncognito(): boolean {
    const { session, shortcut } = this.runtime;
    const tab = shortcut.activeScope === COMPOSER_SCOPE ? this.shownTab : null;
    if (tab?.type !== "new" || !tab.allowIncognito) {
      return session.isLoggedInAsUser && this.openBlankPage({ incognito: true });
    }
    tab.toggleIncognito();
    return true;
  }

  openTerminal(): boolean {
    const { runtime } = this;
    if (!runtime.session.requireAuth() || !runtime.canOpenTab("terminal")) return false;
    runtime.terminal.openTerminal();
    return true;
  }

  openBlankPage(options?: { incognito: boolean }): boolean {
    if (!this.runtime.canOpenTab("browser")) return false;
    void openBlankPage(this.runtime, options);
    return true;
  }

  /** A page that shows takes the key for its own address bar. */
  openAddressBar(): boolean {
    const { panes, session } = this.runtime;
    return session.isLoggedInAsUser && !panes.activeTabIsBrowser && this.openBlankPage();
  }

  reloadPage(): boolean {
    const tab = this.shownTab;
    if (tab?.type !== "browser") return false;
    if (tab.browserTabId) this.runtime.browser.reload(tab.browserTabId);
    return true;
  }

  toggleBookmark(): boolean {
    const tab = this.shownTab;
    if (tab?.type === "browser") tab.toggleBookmark();
    return tab?.type === "browser";
  }

  toggleBookmarksBar(): boolean {
    const { bookmarks, canBrowse } = this.runtime;
    if (canBrowse) bookmarks.toggleBarVisible();
    return canBrowse;
  }

  importBrowserData() {
    const { browserImport, canBrowse, session } = this.runtime;
    if (canBrowse && session.isLoggedInAsUser) browserImport.open();
  }

  /** What is typed next is for the address of an empty page, unless the user writes elsewhere in the window. */
  private enterStrip() {
    const { panes, shortcut } = this.runtime;
    const { activeTab: tab, id } = this.paneWithStrip;
    panes.setActivePane(id);
    const isFree = shortcut.borrowedKeyboard.isUndecided || isFocusNowhere();
    if (isFree && tab?.type === "browser" && tab.isEmptyPage) tab.setAddressBarFocused(true);
  }

  /** A panel stays in front of its tab, but for those above a web page, which go with it. */
  private get isHeld(): boolean {
    const { panes, shortcut } = this.runtime;
    const hasPagePanel = panes.all.some(
      ({ activeTab: tab }) => tab?.type === "browser" && tab.hasOpenPanel,
    );
    return shortcut.hasOverlay && !hasPagePanel;
  }

  /** The tabs that the user sees are those of the strip, wherever the keyboard is. */
  private get paneWithStrip() {
    const { work, activePane } = this.runtime.panes;
    return work.visible ? work : activePane;
  }

  /** The draft of the chat column stands in front of its active tab. */
  private get shownTab(): OpenTab | null {
    const { activePane, chat } = this.runtime.panes;
    return activePane === chat ? (chat.draft ?? chat.shownTab) : activePane.activeTab;
  }
}
