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
import type { PaneId } from "../panes/open-defaults.ts";
import { newTabId, singletonTabId, TAB_TYPES } from "./config/tab-types.ts";
import { createTab } from "./create-tab.ts";
import { refreshFileTab } from "./file-tabs.ts";
import type { OpenTab, OpenTabOf, TabCloseConfirm } from "./open-tab.ts";
import { PanePins } from "./pins/pane-pins.ts";
import { TabPersistence } from "./tab-persistence.ts";
import { canReuseTab, needsCloseConfirm, updateReusedTab } from "./tab-reuse.ts";
import { TabRowWatches } from "./tab-row-watches.ts";
import { SelectableTabList } from "./tab-selection.ts";
import {
  createThreadFromInput,
  createThreadInList,
  type ThreadRequest,
} from "./thread-creation.ts";

export interface TabsStoreOptions {
  paneId: PaneId;
  acceptedTabTypes: readonly TabType[];
  /** The tab was closed, and has not moved elsewhere. */
  onTabClosed?(config: TabConfig, position: number): void;
  onTabRemoved?(tabId: string, wasActive: boolean): void;
}

type Fields<Config> = Omit<Config, "type">;

/** A key and its menu entry may both ask for a new tab. */
const newTabRepeatMs = 50;

/** The tabs of one pane: it makes them from configurations, finds those that are there, and ends them. */
export class TabsStore extends SelectableTabList {
  readonly paneId: PaneId;
  readonly excludedTabTypes: readonly TabType[];
  readonly persistence: TabPersistence;
  readonly metaWatches: TabRowWatches;
  /** Set by the strip while a tab of another window is dragged over it. */
  @observable accessor pendingExternalInsertBeforeTabId: string | null = null;

  /** Dragged out of the window. They keep their content and their views, since they may come back. */
  @observableRef accessor awayTabs: readonly OpenTab[] = [];

  private lastOpenNewTabAt = 0;

  constructor(
    runtime: AppRuntime,
    private readonly options: TabsStoreOptions,
  ) {
    super(runtime, new PanePins(runtime.storage, options.paneId));
    this.paneId = options.paneId;
    this.excludedTabTypes = TAB_TYPES.filter((type) => !options.acceptedTabTypes.includes(type));
    this.persistence = new TabPersistence(this, runtime);
    this.metaWatches = new TabRowWatches(this, runtime);
  }

  init() {
    this.persistence.init();
    this.metaWatches.init();
  }

  close() {
    this.persistence.close();
    this.metaWatches.close();
    this.closeAll();
    this.pins.close();
  }

  get singleTab(): boolean {
    return this.runtime.singleTab;
  }

  get storageScopeKey(): string | null {
    return this.persistence.storageScopeKey;
  }

  @computed get activeCloseConfirm(): { tab: OpenTab; confirm: TabCloseConfirm } | null {
    for (const tab of this.tabs) {
      const confirm = "pendingClose" in tab && tab.pendingClose && tab.getCloseConfirm();
      if (confirm) return { tab, confirm };
    }
    return null;
  }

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
    if (index !== undefined && index >= 0 && index < this.tabCount) this.place(tab, index);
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
    const { url, title, computerId, incognito } = config;
    if (!url) return undefined;
    const openIntent = { target: this.paneId };
    const id = await this.runtime.browser.openUrl({
      url,
      title,
      computerId,
      incognito,
      openIntent,
    });
    return this.tabsOfType("browser").find((tab) => tab.browserTabId === id);
  }

  openThread(threadId: string, scrollToMessageId?: string, scrollToSegmentId?: string): ThreadTab {
    return this.openTab({ type: "thread", threadId, scrollToMessageId, scrollToSegmentId });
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

  /** Where a tab of another window goes; undefined for the end. */
  @action consumePendingInsertIndex(): number | undefined {
    const index = this.tabs.findIndex(({ id }) => id === this.pendingExternalInsertBeforeTabId);
    this.pendingExternalInsertBeforeTabId = null;
    return index < 0 ? undefined : index;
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

  createThreadFromNewTab(tabId: string, request: ThreadRequest): Promise<ThreadTab> {
    return createThreadInList(this.runtime, this, request, tabId);
  }

  createThreadFromInput(input: ComposerInput, options: { message?: string; title?: string } = {}) {
    return createThreadFromInput(this.runtime, this, input, options);
  }

  createBrowserFromNewTab(tabId: string, page: Omit<Fields<BrowserTabConfig>, "browserTabId">) {
    return this.convertNewTab(tabId, { ...page, type: "browser" }) as
      | OpenTabOf<"browser">
      | undefined;
  }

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
    this.place(tab, index);
  }

  /** Those that have not come back go on in another window. */
  @action forgetAwayTabs() {
    const { awayTabs, runtime } = this;
    this.awayTabs = [];
    for (const tab of awayTabs) {
      if (tab.type === "browser") runtime.browser.letGo(tab.browserTabId);
      disposeTab(tab);
    }
    this.persistence.flush();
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

  private add(id: string, config: TabConfig, index?: number): OpenTab {
    const tab = createTab(id, config, this.runtime);
    this.place(tab, index);
    if (tab.type === "file") refreshFileTab(tab, this.runtime);
    return tab;
  }

  private takeOut(tab: OpenTab) {
    const wasActive = tab.id === this.activeTabId;
    this.remove(tab);
    this.options.onTabRemoved?.(tab.id, wasActive);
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
