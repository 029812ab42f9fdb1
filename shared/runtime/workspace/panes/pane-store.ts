import { action, computed, observable, reaction, when } from "mobx";
import { ownValue } from "../../../json.ts";
import { actorIdOf } from "../../../types/active-session.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { PaneSnapshot } from "../../../types/windows.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { BrowserTab } from "../../browser/tab/browser-tab.ts";
import { isKeptFromAgent } from "../../conversation/thread/context/tab-context.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { LatePart } from "../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import { SidebarPins } from "../sidebar/sidebar-pins.ts";
import { tabTypes } from "../tabs/config/tab-types.ts";
import { canCreateTabs, loadTabCode } from "../tabs/create-tab.ts";
import { isWebContentTabType } from "../tabs/tab-snapshot-key.ts";
import type { TabsStore } from "../tabs/tabs-store.ts";
import type { PaneBackgroundResource } from "./background-resources.ts";
import type { BackgroundSessions } from "./background-sessions.ts";
import { ChatPane } from "./chat-pane.ts";
import { HeldTabs } from "./held-tabs.ts";
import { PaneNavigation } from "./navigation/pane-navigation.ts";
import type { PaneId } from "./open-defaults.ts";
import { Pane } from "./pane.ts";
import { resumeWriting, wasInNewChat } from "./writing-on.ts";

/** What a window has open, for each user and space: a conversation, and the work area beside it. */
export class PaneStore implements RuntimeModule {
  readonly chat: ChatPane;
  readonly work: Pane;
  readonly navigation: PaneNavigation;
  readonly sidebarPins: SidebarPins;
  readonly held: HeldTabs;
  @observable accessor activePaneId: PaneId = "chat";
  /** The scope whose tabs the panes hold; it follows `scopeKey`. */
  @observable accessor openScope: string | null = null;
  /** A tab is being dragged out to another window. */
  @observable accessor tearOffActive = false;
  /** Tabs, of this window or another, are held over its tab bar. */
  @observable accessor isDraggedOver = false;

  private readonly background: LatePart<BackgroundSessions>;
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.chat = new ChatPane(runtime);
    this.work = new Pane(runtime, {
      paneId: "work",
      acceptedTabTypes: tabTypes.filter((type) => type !== "new"),
      initiallyVisible: false,
      onTabClosed: (config, index) => runtime.recentlyClosed.recordTabClose(config, "work", index),
      onTabRemoved: (tabId) => this.navigation.handleTabRemoved(tabId),
    });
    this.navigation = new PaneNavigation(runtime, this);
    this.sidebarPins = new SidebarPins(runtime);
    this.held = new HeldTabs(runtime);
    this.background = new LatePart(async () => {
      const { BackgroundSessions } = await import("./background-sessions.ts");
      return new BackgroundSessions(runtime);
    });
  }

  init() {
    for (const pane of this.all) pane.init();
    this.sidebarPins.init();
    this.disposers.add(
      // The view of the panes asks for the code too, and tells when it can't come.
      when(
        () => this.mayHaveTabs,
        () => void loadTabCode().catch(() => {}),
      ),
      reaction(
        () => (this.mayHaveTabs && !canCreateTabs() ? undefined : this.scopeKey),
        (scope) => scope !== undefined && this.switchToScope(scope),
        { fireImmediately: true },
      ),
      reaction(
        () => this.work.visible,
        () => this.storeWorkVisible(),
      ),
    );
    // Elsewhere no shell can be shown again.
    if (this.runtime.canControlLocalComputer) this.background.openWhenIdle();
  }

  close() {
    this.disposers.dispose();
    this.background.close();
    this.navigation.close();
    for (const pane of this.all) pane.close();
    this.sidebarPins.close();
  }

  get all(): Pane[] {
    return [this.chat, this.work];
  }

  get tabStores(): TabsStore[] {
    return this.all.map((pane) => pane.tabs);
  }

  get pinLists() {
    return [this.work.tabs.pins, this.sidebarPins];
  }

  get activePane(): Pane {
    return this.get(this.activePaneId);
  }

  get appSurfaceOpen(): boolean {
    return this.runtime.settings.isOpen || this.runtime.customize.isOpen;
  }

  /** A page lies over the whole shell, which takes no keys, no pointer and no read marks meanwhile. */
  get isCovered(): boolean {
    const { accountGate, onboarding } = this.runtime;
    return accountGate.fullscreenPickerVisible || onboarding.spaceStep !== null;
  }

  @computed get scopeKey(): string | null {
    const { scopePrefix } = this;
    const { currentSpaceId: spaceId } = this.runtime.space;
    return scopePrefix && spaceId ? scopePrefix + spaceId : null;
  }

  /** Of the scopes of this user in all spaces. */
  get scopePrefix(): string | null {
    const { activeSession: session } = this.runtime.session;
    return session && `tabs:${session.type}:${actorIdOf(session)}:`;
  }

  @computed get hasWebContentInAnyPane(): boolean {
    return this.all.some(({ activeTab }) => isWebContentTabType(activeTab?.type));
  }

  @computed get activeTabIsBrowser(): boolean {
    return this.activePane.activeTab?.type === "browser";
  }

  /** Every name by which an active tab is known: its own id, and that of its page or thread. */
  get activeSubjectIds(): Set<string> {
    const ids = this.all.flatMap(({ activeTab: tab }) => [
      tab?.id,
      tab?.type === "browser" && tab.browserTabId,
      tab?.type === "thread" && tab.threadId,
    ]);
    return new Set(ids.filter((id) => typeof id === "string"));
  }

  get streamingThreadIds(): Set<string> {
    const tabs = this.tabStores.flatMap((store) => store.threadTabs);
    const streaming = tabs.filter((tab) => tab.content?.display.turnStatus.isAnyStreaming);
    return new Set(streaming.map((tab) => tab.threadId));
  }

  get snapshot(): PaneSnapshot {
    const { activePaneId, chat, work } = this;
    const { tabs, tabIds, activeTabId } = work.tabs.persistence.currentPersistedState();
    const { visible } = work;
    return { activePaneId, chat: chat.snapshot, work: { visible, activeTabId, tabIds, tabs } };
  }

  get(id: PaneId): Pane {
    const pane = ownValue({ chat: this.chat, work: this.work }, id);
    if (!pane) throw new Error(`Pane ${id} is not registered`);
    return pane;
  }

  getPaneIdForStore(store: TabsStore): PaneId {
    if (!this.tabStores.includes(store)) throw new Error("Tabs store is not registered to a pane");
    return store.paneId;
  }

  getPaneForTabId(tabId: string): Pane | undefined {
    return this.all.find((pane) => pane.tabs.getTab(tabId));
  }

  getTabStoreByTabId(tabId: string): TabsStore | undefined {
    return this.getPaneForTabId(tabId)?.tabs;
  }

  isActivePaneTab(tabId: string): boolean {
    return this.activePane.focused && this.activePane.tabs.activeTabId === tabId;
  }

  /** Whether the tab is in view. An active one may lie under a draft or another page, or be folded away. */
  isTabShown(tabId: string | null): boolean {
    const { chat, work } = this;
    const shownTabs = [!work.maximized && chat.shownTab, work.visible && work.activeTab];
    const isHidden = this.appSurfaceOpen || this.isCovered;
    return shownTabs.some((tab) => tab && tab.id === tabId) && !isHidden;
  }

  /** Tabs whose page is in view. */
  @computed get shownPageTabs(): BrowserTab[] {
    return this.all.flatMap(({ activeTab: tab }) =>
      tab?.type === "browser" && tab.showsPage && this.isTabShown(tab.id) ? tab : [],
    );
  }

  /** What runs on this device without a tab. Known once the start is over. */
  get backgroundResources(): readonly PaneBackgroundResource[] {
    return this.background.current?.resources ?? [];
  }

  /**
   * For a request that names a page, as a pin does. One that another window shows stays there, with all that was typed
   * in it, and opens a second time here.
   */
  besideOtherWindows(config: TabConfig): TabConfig {
    if (config.type !== "browser" || !config.browserTabId) return config;
    const { browserTabId, url } = config;
    const pages = this.work.tabs.tabsOfType("browser");
    const isHere = pages.some((tab) => tab.browserTabId === browserTabId);
    if (isHere || !this.background.current?.isShownElsewhere(browserTabId)) return config;
    const same = pages.find((tab) => tab.config.url === url);
    return { ...config, browserTabId: same?.browserTabId };
  }

  /** For the agent. */
  listPanes() {
    return this.all.map(({ id: paneId, tabs: { tabs, activeTabId } }) => ({
      paneId,
      isActive: paneId === this.activePaneId,
      tabs: tabs
        .filter((tab) => !isKeptFromAgent(tab))
        .map(({ id, type, title }) => ({
          tabId: id,
          type,
          title: title || type,
          isActive: id === activeTabId,
        })),
    }));
  }

  @action setActivePane(id: PaneId) {
    this.activePaneId = id;
    for (const pane of this.all) {
      pane.setFocused(pane.id === id);
      if (pane.maximized && pane.id !== id) pane.setMaximized(false);
    }
  }

  @action setPaneMaximized(id: PaneId, maximized: boolean, options?: { animate?: boolean }) {
    if (!maximized) return this.get(id).setMaximized(false, options);
    for (const pane of this.all) pane.setMaximized(pane.id === id, options);
    this.setActivePane(id);
  }

  /** A hidden pane cannot be the active one. */
  @action setWorkVisible(visible: boolean) {
    this.work.setVisible(visible);
    if (!visible) this.setActivePane("chat");
  }

  @action beginTearOff() {
    this.tearOffActive = true;
  }

  @action endTearOff() {
    this.tearOffActive = false;
  }

  /** Answers whether a pane shows that page. */
  focusBrowserTab(browserTabId: string): boolean {
    const pane = this.all.find(
      ({ activeTab: tab }) => tab?.type === "browser" && tab.browserTabId === browserTabId,
    );
    if (pane) this.setActivePane(pane.id);
    return pane !== undefined;
  }

  /** Answers whether the tab is open. */
  @action activateTabById(tabId: string): boolean {
    const pane = this.getPaneForTabId(tabId);
    const tab = pane?.tabs.getTab(tabId);
    if (!pane || !tab) return false;
    pane.setVisible(true);
    pane.prepareExistingOpen(tab.config, tab, true);
    pane.tabs.setActiveTab(tabId);
    this.setActivePane(pane.id);
    return true;
  }

  /** Answers whether the tab has closed: it may be in the chat column, or ask first. */
  closeTabById(tabId: string, options?: { force?: boolean }): boolean {
    const store = this.getTabStoreByTabId(tabId);
    store?.closeTab(tabId, options);
    return store !== undefined && !store.getTab(tabId);
  }

  async reopenTabIntoPane(id: PaneId, index: number, config: TabConfig) {
    const pane = this.get(id);
    const tab = pane.accepts(config) ? await pane.tabs.reopenTab(config) : undefined;
    if (!tab) return undefined;
    pane.tabs.places.placeVisually(tab, index);
    this.activateTabById(tab.id);
    return tab;
  }

  /** Ends a terminal session or a page, whether or not a tab shows it. */
  async killResource(resourceId: string): Promise<void> {
    const { browser, computerSettings } = this.runtime;
    const isListed = (rows: readonly { id: string }[]) => rows.some(({ id }) => id === resourceId);
    if (isListed(computerSettings.terminalSessions)) {
      await computerSettings.actions.killTerminal(resourceId);
    } else if (isListed(computerSettings.browserTabs) || browser.viewTabs.has(resourceId)) {
      if (await browser.mayLeave(resourceId)) await browser.closeBrowserTab(resourceId);
    }
  }

  @action closeSessionTabs(kind: "terminal" | "desktop" | "browser", sessionId: string) {
    for (const store of this.tabStores) store.closeSessionTabs(kind, sessionId);
  }

  /** Who opens something in a pane wants to see it. */
  @action closeAppSurfaces() {
    const { customize, frame, settings } = this.runtime;
    settings.close();
    customize.close();
    frame.uncoverPanes();
  }

  /** Writes at once what still waits for its turn. */
  flush() {
    for (const { persistence } of this.tabStores) persistence.flush();
    for (const pins of this.pinLists) pins.flush();
  }

  /** Closes everything; what is stored stays. */
  @action reset() {
    this.openScope = null;
    this.closeAppSurfaces();
    this.navigation.close();
    for (const pane of this.all) pane.reset();
    this.sidebarPins.switchToScope(null);
    this.setActivePane("chat");
    this.runtime.recentlyClosed.clear();
  }

  private get mayHaveTabs(): boolean {
    return this.runtime.session.hasActiveSession || this.runtime.hasSignedOutShell;
  }

  @action private switchToScope(scope: string | null) {
    if (!scope) return this.reset();
    const isFirst = this.openScope === null;
    this.openScope = scope;
    this.navigation.close();
    for (const pane of this.all) pane.switchToScope(scope);
    this.sidebarPins.switchToScope(scope);
    // A page opens as it was left; a change of the space leaves the layout alone.
    const wasShown = readJson(this.runtime.storage, `work-pane:${scope}`)?.visible === true;
    if (isFirst) this.work.setVisible(wasShown && this.work.tabs.tabCount > 0, { animate: false });
    else if (wasShown !== this.work.visible) this.storeWorkVisible();
    if (isFirst && wasInNewChat() && !this.chat.draft) this.chat.startDraft({ type: "new" });
    const { frame, shortcut } = this.runtime;
    const isWriting = isFirst && resumeWriting(this.work, shortcut.borrowedKeyboard, frame);
    // A device that works as a computer has no conversation.
    const isInWork = isWriting || this.runtime.session.isLoggedInAsComputer;
    this.setActivePane(isInWork ? "work" : this.activePaneId);
  }

  private storeWorkVisible() {
    const { openScope, runtime, work } = this;
    const stored = JSON.stringify({ visible: work.visible });
    if (openScope) runtime.storage.set(`work-pane:${openScope}`, stored);
  }
}
