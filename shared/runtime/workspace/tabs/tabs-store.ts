import { action, computed, observable, observableRef } from "mobx";
import type {
  BrowserTabConfig,
  DesktopTabConfig,
  NewTabConfig,
  TabConfig,
  TabType,
} from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ComposerInput } from "../../conversation/composer/composer-input.ts";
import type { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { PaneId } from "../panes/open-defaults.ts";
import { newTabId, singletonTabId, tabTypes } from "./config/tab-types.ts";
import { createTab, tabCode, whenTabsCanOpen } from "./create-tab.ts";
import { refreshFileTab } from "./file-tabs.ts";
import type { OpenTab, OpenTabOf, TabCloseConfirm } from "./open-tab.ts";
import { PanePins } from "./pins/pane-pins.ts";
import { pinnedItemSubtitle } from "./pins/pin-subtitle.ts";
import { appIdOf, type PinnedItem, pinFormOf, pinMatchesConfig } from "./pins/pinned-item.ts";
import { lastSlotNumber, TabPins, type VisualTabEntry } from "./pins/tab-pins.ts";
import { TabOpeners } from "./tab-openers.ts";
import { TabPersistence } from "./tab-persistence.ts";
import { TabPlaces } from "./tab-places.ts";
import { canReuseTab, needsCloseConfirm, updateReusedTab } from "./tab-reuse.ts";
import type { TabRowWatches } from "./tab-row-watches.ts";
import { TabSelection } from "./tab-selection.ts";
import { tabSnapshotKey } from "./tab-snapshot-key.ts";
import { ThreadContents } from "./thread-contents.ts";
import type { ThreadRequest } from "./thread-request.ts";

export interface TabsStoreOptions {
  paneId: PaneId;
  acceptedTabTypes: readonly TabType[];
  /** The tab was closed, and has not moved elsewhere. */
  onTabClosed?(config: TabConfig, position: number): void;
  onTabRemoved?(tabId: string, wasActive: boolean): void;
}

export interface TabCard {
  id: string;
  title: string;
  type: TabType;
  active: boolean;
  pinned: boolean;
  previewKey: string;
  canClose: boolean;
}

type Fields<Config> = Omit<Config, "type">;

/** A key and its menu entry may both ask for a new tab. */
const newTabRepeatMs = 50;

const selectionHistoryLimit = 50;

/** The tabs of one pane, and all that can be done with them. */
export class TabsStore {
  readonly paneId: PaneId;
  readonly excludedTabTypes: readonly TabType[];
  @observableRef accessor tabs: readonly OpenTab[] = [];
  @observable accessor activeTabId: string | null = null;
  /** The tab that was selected last comes last. */
  @observableRef accessor selectionHistory: readonly string[] = [];
  /** Restored or opened for later, and not active since: they have no view yet, and have loaded nothing. */
  readonly dormantTabIds = observable.set<string>();
  /** Dragged out of the window. They keep their content and their views, since they may come back. */
  @observableRef accessor awayTabs: readonly OpenTab[] = [];
  /** While it is set, tabs open in the background. */
  activationSuspended = false;
  /** Set by the strip while a tab of another window is dragged over it. */
  @observable accessor pendingExternalInsertBeforeTabId: string | null = null;
  /** Tabs that come back, from a pin's slot or another window, and so are not new to the strip. */
  readonly tabIdsToSkipEntryAnimation = new Set<string>();

  readonly persistence: TabPersistence;
  /** They come with the first session. */
  metaWatches: TabRowWatches | null = null;
  readonly threadContents: ThreadContents;
  readonly places: TabPlaces;
  /** Stored for each user and space. */
  readonly pins: PanePins;

  private readonly openers = new TabOpeners();
  private readonly selection = new TabSelection(this);
  private readonly tabPins: TabPins;
  private lastOpenNewTabAt = 0;
  private stopWaiting?: Disposer;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly options: TabsStoreOptions,
  ) {
    const { acceptedTabTypes, paneId } = options;
    this.paneId = paneId;
    this.excludedTabTypes = tabTypes.filter((type) => !acceptedTabTypes.includes(type));
    this.persistence = new TabPersistence(this, runtime);
    this.threadContents = new ThreadContents(this, runtime);
    this.pins = new PanePins(runtime.storage, paneId);
    // An action, since a view may be the first to ask.
    const makeShell = action((id: string, config: TabConfig) => createTab(id, config, runtime));
    this.tabPins = new TabPins(this, this.pins, makeShell);
    this.places = new TabPlaces(this, this.tabPins, this.selection);
  }

  init() {
    this.persistence.init();
    this.stopWaiting = whenTabsCanOpen((code) => {
      this.metaWatches = new code.TabRowWatches(this, this.runtime);
      this.metaWatches.init();
    });
  }

  close() {
    this.persistence.close();
    this.stopWaiting?.();
    this.metaWatches?.close();
    this.closeAll();
    this.pins.close();
  }

  // ---- what is open

  get singleTab(): boolean {
    return this.runtime.singleTab;
  }

  get storageScopeKey(): string | null {
    return this.persistence.storageScopeKey;
  }

  get tabCount(): number {
    return this.tabs.length;
  }

  @computed get activeTab(): OpenTab | null {
    return this.getTab(this.activeTabId) ?? null;
  }

  get activeThreadTab(): ThreadTab | null {
    return this.activeTab?.type === "thread" ? this.activeTab : null;
  }

  @computed get threadTabs(): ThreadTab[] {
    return this.tabsOfType("thread");
  }

  getTab(tabId: string | null | undefined): OpenTab | undefined {
    return this.tabs.find(({ id }) => id === tabId);
  }

  getThreadTab(threadId: string): ThreadTab | undefined {
    return this.threadTabs.find((tab) => tab.threadId === threadId);
  }

  tabsOfType<Type extends TabType>(type: Type): OpenTabOf<Type>[] {
    return this.tabs.filter((tab): tab is OpenTabOf<Type> => tab.type === type);
  }

  @computed get activeCloseConfirm(): { tab: OpenTab; confirm: TabCloseConfirm } | null {
    for (const tab of this.tabs) {
      const confirm = "pendingClose" in tab && tab.pendingClose && tab.getCloseConfirm();
      if (confirm) return { tab, confirm };
    }
    return null;
  }

  // ---- opening

  /** With an index the tab stands there afterwards, also one that was open already. */
  openTab<Type extends TabType>(
    config: { type: Type } & TabConfig,
    index?: number,
  ): OpenTabOf<Type>;
  @action openTab(config: TabConfig, index?: number): OpenTab {
    if (this.excludedTabTypes.includes(config.type)) {
      throw new Error(`${config.type} is not available as a tab on this platform`);
    }
    const [first] = this.tabs;
    const givesWay = this.tabCount === 1 && config.type !== "new" && index === undefined;
    const converted = givesWay && first && this.convertNewTab(first.id, config);
    const tab = converted || this.createTabForConfig(config);
    if (index !== undefined && index >= 0 && index < this.tabCount) this.places.place(tab, index);
    if (this.singleTab && index === undefined) {
      for (const { id } of this.tabs) if (id !== tab.id) this.closeTab(id, { force: true });
    }
    const threadId = config.type === "thread" ? config.threadId : undefined;
    this.runtime.debug.recordTransition("tab-opened", { tabId: tab.id, type: tab.type, threadId });
    this.markSnapshotActive(tab);
    return tab;
  }

  /** Opens a tab that was closed. A page needs a new record, which the browser makes. */
  async reopenTab(config: TabConfig): Promise<OpenTab | undefined> {
    if (config.type !== "browser") return this.openTab(config);
    const { url, title, computerId, incognito, history, zoomLevel } = config;
    if (!url) return undefined;
    const openIntent = { target: this.paneId };
    const id = await this.runtime.browser.openUrl({
      url,
      title,
      computerId,
      incognito,
      history,
      zoomLevel,
      openIntent,
    });
    return this.tabsOfType("browser").find((tab) => tab.browserTabId === id);
  }

  openThread(threadId: string, scrollToMessageId?: string, scrollToSegmentId?: string): ThreadTab {
    return this.openTab({ type: "thread", threadId, scrollToMessageId, scrollToSegmentId });
  }

  openFile(
    filePath: string,
    spaceId: string,
    driveItemId?: string,
    containerId?: string,
    computerId?: string,
  ) {
    return this.openTab({ type: "file", filePath, spaceId, driveItemId, containerId, computerId });
  }

  openApp(appId: string, appName: string, spaceId = "", iconUrl?: string | null) {
    return this.openTab({ type: "app", appId, appName, spaceId, iconUrl });
  }

  openDesktop(config: DesktopTabConfig) {
    return this.openTab(config);
  }

  openNewTab(options: Fields<NewTabConfig> = {}): OpenTab {
    // The clock may have been set back since.
    const isRepeat = Math.abs(Date.now() - this.lastOpenNewTabAt) < newTabRepeatMs;
    if (isRepeat && this.activeTab) return this.activeTab;
    if (!isRepeat) this.lastOpenNewTabAt = Date.now();
    return this.openTab({ ...options, type: "new" });
  }

  @action openBrowserTab(options: Fields<BrowserTabConfig> = {}, index?: number, activate = true) {
    const config: TabConfig = { ...options, type: "browser" };
    const tab = this.reuse(config) ?? this.add(newTabId(), config, index);
    if (activate || !this.activeTab) this.activate(tab);
    return tab as OpenTabOf<"browser">;
  }

  /** Puts what is asked for in the place of a new tab; undefined when the list has no such new tab. */
  @action convertNewTab(tabId: string, config: TabConfig): OpenTab | undefined {
    const blank = this.getTab(tabId);
    if (blank?.type !== "new" || config.type === "new") return undefined;
    const id = singletonTabId(config.type, this.paneId) ?? tabId;
    const tab = this.reuse(config) ?? this.add(id, config, this.tabs.indexOf(blank));
    blank.dispose();
    if (tab.id === tabId) this.tabs = this.tabs.filter((other) => other !== blank);
    else this.remove(blank);
    // An active tab's successor is active even where tabs open in the background.
    if (this.activeTabId === tab.id) this.select(tab);
    this.activate(tab);
    this.markSnapshotActive(tab);
    return tab;
  }

  convertNewTabToThread(tabId: string, threadId: string, title: string) {
    return this.convertNewTab(tabId, { type: "thread", threadId, title }) as ThreadTab | undefined;
  }

  createBrowserFromNewTab(tabId: string, page: Omit<Fields<BrowserTabConfig>, "browserTabId">) {
    return this.convertNewTab(tabId, { ...page, type: "browser" }) as
      | OpenTabOf<"browser">
      | undefined;
  }

  createThreadFromNewTab(tabId: string, request: ThreadRequest): Promise<ThreadTab> {
    return tabCode().createThreadInList(this.runtime, this, request, tabId);
  }

  createThreadFromInput(input: ComposerInput, options: { message?: string; title?: string } = {}) {
    return tabCode().createThreadFromInput(this.runtime, this, input, options);
  }

  // ---- which is active

  /** For a tab that is opened; `setActiveTab` is for switching. */
  @action activate(tab: OpenTab) {
    if (this.activationSuspended) return;
    if (!this.selectionHistory.includes(tab.id)) this.setOpener(tab.id, this.activeTabId);
    this.select(tab);
    this.runtime.recents.recordTab(tab);
    this.runtime.onActiveTabChanged?.();
  }

  @action setActiveTab(tabId: string, { fromClose = false } = {}) {
    const tab = this.getTab(tabId);
    if (!tab) return;
    const { activeTabId: previousId } = this;
    const isRelated = !previousId || this.openers.areRelated(previousId, tabId);
    if (!fromClose && !isRelated) this.forgetAllOpeners();
    this.select(tab);
    this.runtime.onActiveTabChanged?.();
    if (tab.type === "browser") this.runtime.browser.activateBrowserTab(tab);
  }

  /** Makes a tab the active one and tells nobody. Only the active thread watches anything. */
  @action select(tab: OpenTab) {
    this.pushToHistory(tab.id);
    if (this.activeTabId !== tab.id) {
      this.activeThreadTab?.content?.suspend();
      // Else the key that closes a tab would take the selected ones.
      if (!this.selectedTabIds.has(tab.id)) this.clearTabSelection();
    }
    this.activeTabId = tab.id;
    if (this.dormantTabIds.delete(tab.id) && tab.type === "file") refreshFileTab(tab, this.runtime);
    this.threadContents.wakeActive();
  }

  @action pushToHistory(tabId: string) {
    const others = this.selectionHistory.filter((id) => id !== tabId);
    this.selectionHistory = [...others, tabId].slice(-selectionHistoryLimit);
  }

  readonly openerByTabId = this.openers.byTabId;
  readonly getOpener = (tabId: string) => this.openers.of(tabId);
  readonly setOpener = (tabId: string, openerId: string | null) =>
    this.openers.set(tabId, openerId);
  readonly forgetOpener = (tabId: string) => this.openers.forget(tabId);
  readonly forgetAllOpeners = () => this.openers.forgetAll();
  readonly pruneOpenersForClosedTab = (tabId: string) => this.openers.prune(tabId);

  // ---- closing

  /** The chat column has no strip, so nobody closes its tabs by hand. */
  canCloseTab(tabId: string): boolean {
    return this.paneId !== "chat" && this.getTab(tabId) !== undefined;
  }

  /**
   * A tab that has something to lose asks first; a second request closes it. One whose subject `isGone`
   * is not offered for reopening: it would close again, and so stay the latest for ever.
   */
  @action closeTab(tabId: string, { force = false, isGone = false } = {}) {
    const tab = this.getTab(tabId);
    if (!tab || !(force || this.canCloseTab(tabId))) return;
    if (!force && "pendingClose" in tab && !tab.pendingClose && needsCloseConfirm(tab)) {
      return tab.setPendingClose(true);
    }
    const hasPage = tab.type === "browser" || (tab.type === "app" && this.runtime.appViews);
    if (hasPage && !force && !isGone) return void this.closeIfMayLeave(tab);
    if (tab.type === "browser") this.closePage(tab);
    if (!isGone) this.options.onTabClosed?.(tab.config, this.visualTabOrder.indexOf(tab));
    disposeTab(tab);
    this.takeOut(tab);
  }

  /** Ends the selection too. A tab that has something to lose stays, and asks. */
  @action closeTabs(tabs: readonly OpenTab[]) {
    this.clearTabSelection();
    for (const { id } of this.activeLast(tabs)) this.closeTab(id);
  }

  closeTabsLeftOf(tabId: string) {
    const order = this.visualTabOrder;
    const position = order.findIndex(({ id }) => id === tabId);
    if (position > 0) this.closeTabs(order.slice(0, position));
  }

  closeTabsRightOf(tabId: string) {
    const order = this.visualTabOrder;
    const position = order.findIndex(({ id }) => id === tabId);
    if (position >= 0) this.closeTabs(order.slice(position + 1));
  }

  /** Closes the tabs of a session that has ended. */
  @action closeSessionTabs(type: "terminal" | "desktop" | "browser", sessionId: string) {
    for (const tab of this.tabsOfType(type)) {
      const { browser } = this.runtime;
      const isOfSession =
        tab.type === "browser"
          ? browser.sessionIdOf(tab.browserTabId) === sessionId
          : tab.sessionId === sessionId;
      if (!isOfSession) continue;
      if (tab.type !== "browser") tab.setPendingClose(false);
      if (tab.type === "terminal") tab.setStatus("exited");
      this.closeTab(tab.id, { force: true });
    }
  }

  /** Pages go on out of sight, but for those that nothing could bring back. */
  @action closeAll() {
    for (const tab of [...this.tabs, ...this.awayTabs]) {
      if (tab.type === "browser" && tab.config.incognito) this.closePage(tab);
      if (tab.type === "app") tab.letGo();
      else disposeTab(tab);
    }
    this.tabs = this.awayTabs = [];
    this.activeTabId = null;
    this.selectionHistory = [];
    this.dormantTabIds.clear();
    this.clearTabSelection();
    this.forgetAllOpeners();
    this.runtime.onActiveTabChanged?.();
  }

  /** Removes a tab that goes on elsewhere, and answers what it showed. */
  @action detachTab(tabId: string): TabConfig | null {
    const tab = this.getTab(tabId);
    if (!tab) return null;
    const config = tab.config;
    if (tab.type !== "browser") disposeTab(tab);
    this.takeOut(tab);
    return config;
  }

  @action sendAway(tabIds: readonly string[]) {
    this.awayTabs = this.tabs.filter(({ id }) => tabIds.includes(id));
    for (const tab of this.activeLast(this.awayTabs)) this.takeOut(tab);
  }

  @action bringBack(tab: OpenTab, index?: number) {
    this.awayTabs = this.awayTabs.filter((other) => other !== tab);
    this.places.place(tab, index);
  }

  /** Tabs that have not come back go on in another window. */
  @action forgetAwayTabs() {
    const { awayTabs, runtime } = this;
    this.awayTabs = [];
    for (const tab of awayTabs) {
      if (tab.type === "browser") runtime.browser.letGo(tab.browserTabId);
      disposeTab(tab);
    }
    this.persistence.flush();
  }

  // ---- the strip

  get visualEntries(): readonly VisualTabEntry[] {
    return this.tabPins.slots;
  }

  /** The tabs as the strip draws them. */
  get visualTabOrder(): readonly OpenTab[] {
    return this.tabPins.order;
  }

  /** By the id of a slot's pin, else of its tab. */
  get visualShortcutNumbers(): ReadonlyMap<string, number> {
    return this.tabPins.shortcutNumbers;
  }

  @computed get tabCards(): TabCard[] {
    return this.visualTabOrder.map((tab) => ({
      id: tab.id,
      title: tab.displayTitle,
      type: tab.type,
      active: tab.id === this.activeTabId,
      pinned: this.isTabRepresentedByPin(tab),
      previewKey: tabSnapshotKey(tab).previewKey,
      canClose: this.canCloseTab(tab.id),
    }));
  }

  /** Counts from 1. Answers whether there is such a slot. */
  selectVisualPosition(position: number): boolean {
    const entries = this.visualEntries;
    return this.activateEntry(position === lastSlotNumber ? entries.at(-1) : entries[position - 1]);
  }

  navigateVisual(direction: "prev" | "next"): boolean {
    const entries = this.visualEntries;
    const current = entries.findIndex(({ tab }) => tab === this.activeTab);
    const next = direction === "prev" ? Math.max(current, 0) - 1 : (current + 1) % entries.length;
    return this.activateEntry(entries.at(next));
  }

  /** Where a tab of another window goes; undefined for the end. */
  @action consumePendingInsertIndex(): number | undefined {
    const index = this.tabs.findIndex(({ id }) => id === this.pendingExternalInsertBeforeTabId);
    this.pendingExternalInsertBeforeTabId = null;
    return index < 0 ? undefined : index;
  }

  /** By places in `tabs`. */
  readonly reorderTabs = (from: number, to: number) => this.places.move(from, to);
  /** By places in `visualTabOrder`. */
  readonly reorderVisualTabs = (from: number, to: number) => this.places.moveVisually(from, to);
  /** Past the tab at that place of `tabs`. */
  readonly reorderSelectedTabs = (targetIndex: number) => this.places.moveSelected(targetIndex);

  // ---- pins

  get pinnedItems(): readonly PinnedItem[] {
    return this.pins.pinnedItems;
  }

  get visiblePinnedItems(): readonly PinnedItem[] {
    return this.pinnedItems;
  }

  readonly isTabPinned = (tabId: string) => this.tabPins.isPinned(tabId);
  readonly isTabRepresentedByPin = (tab: OpenTab) => this.tabPins.pinOf(tab) !== undefined;
  readonly isConfigPinned = (config: TabConfig) => this.tabPins.pinOfConfig(config) !== undefined;
  readonly canPinTab = (tabId: string) => this.getTab(tabId) !== undefined;
  readonly findOpenTabForPin = (pin: PinnedItem) => this.tabPins.tabOf(pin);
  readonly getShellForPin = (pin: PinnedItem) => this.tabPins.shellOf(pin);
  readonly getStoreForPin = (pin: PinnedItem) => this.tabPins.tabOrShellOf(pin);
  readonly getIconForPin = (pin: PinnedItem) => this.tabPins.iconOf(pin);
  readonly getSubtitleForPin = (pin: PinnedItem) => pinnedItemSubtitle(this, pin);
  readonly pinTab = (tabId: string) => this.tabPins.pinTab(tabId);
  readonly pinConfig = (config: TabConfig, title: string) => this.tabPins.pinConfig(config, title);
  readonly unpinItem = (pinId: string) => this.tabPins.unpin(pinId);
  readonly togglePin = (tabId: string) => this.tabPins.togglePin(tabId);
  readonly togglePinConfig = (config: TabConfig, title: string) =>
    this.tabPins.togglePinConfig(config, title);
  readonly reorderPins = (from: number, to: number) => this.pins.move(from, to);

  @action activatePin(pinId: string) {
    const pin = this.tabPins.find(pinId);
    if (!pin) return;
    const appId = appIdOf(pin.config);
    const open = appId
      ? this.tabsOfType("app").find((tab) => tab.appId === appId)
      : this.findOpenTabForPin(pin);
    if (open) return void (open === this.activeTab || this.setActiveTab(open.id));
    const config = pinFormOf(pin.config, pin.title);
    const tab = this.openTab(this.runtime.panes.besideOtherWindows(config));
    if (!pinMatchesConfig(pin.config, tab.config)) this.pins.bindToTab(pinId, tab.id);
  }

  // ---- several tabs at once

  readonly selectedTabIds = this.selection.tabIds;

  get lastSelectedTabId(): string | null {
    return this.selection.lastTabId;
  }

  get selectedTabCount(): number {
    return this.selectedTabIds.size;
  }

  get hasMultiSelection(): boolean {
    return this.selection.isMultiple;
  }

  readonly isTabSelected = (tabId: string) => this.selection.has(tabId);
  readonly dragGroupFor = (tabId: string) => this.selection.groupOf(tabId);
  readonly toggleTabSelection = (tabId: string) => this.selection.toggle(tabId);
  readonly selectRange = (tabId: string) => this.selection.selectRange(tabId);
  readonly addRangeToSelection = (tabId: string) => this.selection.addRange(tabId);
  readonly clearTabSelection = () => this.selection.clear();

  closeSelectedTabs() {
    this.closeTabs([...this.selectedTabIds].flatMap((id) => this.getTab(id) ?? []));
  }

  // ---- steps of these

  private createTabForConfig(config: TabConfig): OpenTab {
    const existing = this.reuse(config);
    const blank = this.tabsOfType("new").find(({ hasContent }) => !hasContent);
    if (!existing && blank && config.type === "thread") {
      return this.convertNewTab(blank.id, config) as OpenTab;
    }
    const tab =
      existing ?? this.add(singletonTabId(config.type, this.paneId) ?? newTabId(), config);
    this.activate(tab);
    return tab;
  }

  private reuse(config: TabConfig): OpenTab | undefined {
    const tab = this.tabs.find((open) => canReuseTab(open, config));
    if (tab) updateReusedTab(tab, config, this.runtime);
    return tab;
  }

  private add(id: string, config: TabConfig, index?: number): OpenTab {
    const tab = createTab(id, config, this.runtime);
    this.places.place(tab, index);
    if (tab.type === "file") refreshFileTab(tab, this.runtime);
    return tab;
  }

  /** Takes a tab out of the list. When it was the active one, the one nearest to it in use follows. */
  private remove(tab: OpenTab) {
    const position = this.visualTabOrder.indexOf(tab);
    this.selection.drop(tab.id);
    this.tabs = this.tabs.filter((other) => other !== tab);
    this.selectionHistory = this.selectionHistory.filter((id) => id !== tab.id);
    this.dormantTabIds.delete(tab.id);
    if (this.activeTabId === tab.id) {
      const next = this.openers.successorOf(tab.id, position, this.visualTabOrder);
      this.activeTabId = null;
      if (next) this.setActiveTab(next.id, { fromClose: true });
      else this.runtime.onActiveTabChanged?.();
    }
    this.pruneOpenersForClosedTab(tab.id);
  }

  private takeOut(tab: OpenTab) {
    const wasActive = tab.id === this.activeTabId;
    this.remove(tab);
    this.options.onTabRemoved?.(tab.id, wasActive);
  }

  private async closeIfMayLeave(tab: OpenTabOf<"browser" | "app">): Promise<void> {
    const { browser } = this.runtime;
    const mayLeave = tab.type === "app" ? tab.mayLeave() : browser.mayLeave(tab.browserTabId);
    if (await mayLeave) this.closeTab(tab.id, { force: true });
  }

  private closePage({ browserTabId }: OpenTabOf<"browser">) {
    // The shell ends what this page fails to end.
    const { browser } = this.runtime;
    browser.closeBrowserTab(browserTabId, { closeViewers: false }).catch(() => {});
  }

  /** For tabs that all go: each of the others would else be woken as the successor of the active one. */
  private activeLast(tabs: readonly OpenTab[]): OpenTab[] {
    const rank = (tab: OpenTab) => Number(tab === this.activeTab);
    return tabs.toSorted((a, b) => rank(a) - rank(b));
  }

  private activateEntry(entry: VisualTabEntry | undefined): boolean {
    if (entry?.tab) this.setActiveTab(entry.tab.id);
    else if (entry) this.activatePin(entry.pin.id);
    return entry !== undefined;
  }

  /** A page's picture is kept under its record's id, not under its tab's. */
  private markSnapshotActive(tab: OpenTab) {
    const { tabs } = this.runtime;
    const key = tabs.snapshotKeyForTab(tab);
    if (key !== tab.id) tabs.snapshots.evict(tab.id);
    if (tab === this.activeTab) tabs.snapshots.setActive(key, true);
  }
}

function disposeTab(tab: OpenTab) {
  if (tab.type === "thread") tab.content?.close();
  if ("dispose" in tab) tab.dispose?.();
}
