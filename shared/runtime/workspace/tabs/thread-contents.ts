import { action, computed, observable, observableRef } from "mobx";
import type { TabType } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { ThreadTab } from "../../conversation/thread/tab/thread-tab.ts";
import type { Thread } from "../../conversation/thread/thread.ts";
import { fetchCode, type MissingCodeError } from "../../ground/page/fetch-code.ts";
import { refreshFileTab } from "./file-tabs.ts";
import type { OpenTab, OpenTabOf } from "./open-tab.ts";

const selectionHistoryLimit = 50;

/** The order of a pane's tabs, which of them is active, and which was before. */
export abstract class TabList {
  @observableRef accessor tabs: readonly OpenTab[] = [];
  @observable accessor activeTabId: string | null = null;
  /** The tab that was selected last comes last. */
  @observableRef accessor selectionHistory: readonly string[] = [];
  /** Which tab was active when a tab was first activated. */
  readonly openerByTabId = observable.map<string, string>();
  /** Restored or opened for later, and not active since: they have no view yet, and have loaded nothing. */
  readonly dormantTabIds = observable.set<string>();
  /** While it is set, tabs open in the background. */
  activationSuspended = false;
  /** Why the code of threads has not arrived. */
  @observableRef accessor loadError: MissingCodeError | null = null;

  private ThreadClass: typeof Thread | null = null;
  private loadingThreads: Promise<void> | null = null;

  constructor(protected readonly runtime: AppRuntime) {}

  @computed get activeTab(): OpenTab | null {
    return this.getTab(this.activeTabId) ?? null;
  }

  get activeThreadTab(): ThreadTab | null {
    return this.activeTab?.type === "thread" ? this.activeTab : null;
  }

  @computed get threadTabs(): ThreadTab[] {
    return this.tabsOfType("thread");
  }

  get tabCount(): number {
    return this.tabs.length;
  }

  /** The tabs as the strip draws them. */
  abstract get visualTabOrder(): readonly OpenTab[];

  getTab(tabId: string | null | undefined): OpenTab | undefined {
    return this.tabs.find(({ id }) => id === tabId);
  }

  getThreadTab(threadId: string): ThreadTab | undefined {
    return this.threadTabs.find((tab) => tab.threadId === threadId);
  }

  tabsOfType<Type extends TabType>(type: Type): OpenTabOf<Type>[] {
    return this.tabs.filter((tab): tab is OpenTabOf<Type> => tab.type === type);
  }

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
    if (!fromClose && previousId && !this.areRelated(previousId, tabId)) this.forgetAllOpeners();
    this.select(tab);
    this.runtime.onActiveTabChanged?.();
    if (tab.type === "browser") this.runtime.browser.activateBrowserTab(tab);
  }

  /** Makes a tab the active one and tells nobody. Only the active thread watches anything. */
  @action select(tab: OpenTab) {
    this.pushToHistory(tab.id);
    if (this.activeTabId !== tab.id) this.activeThreadTab?.content?.suspend();
    this.activeTabId = tab.id;
    if (this.dormantTabIds.delete(tab.id) && tab.type === "file") refreshFileTab(tab, this.runtime);
    this.wakeActiveThread();
  }

  @action pushToHistory(tabId: string) {
    const others = this.selectionHistory.filter((id) => id !== tabId);
    this.selectionHistory = [...others, tabId].slice(-selectionHistoryLimit);
  }

  @action setOpener(tabId: string, openerId: string | null) {
    if (openerId && openerId !== tabId) this.openerByTabId.set(tabId, openerId);
    else this.forgetOpener(tabId);
  }

  /** Null also when the opener has closed. */
  getOpener(tabId: string): string | null {
    return this.getTab(this.openerByTabId.get(tabId))?.id ?? null;
  }

  @action forgetOpener(tabId: string) {
    this.openerByTabId.delete(tabId);
  }

  @action forgetAllOpeners() {
    this.openerByTabId.clear();
  }

  @action pruneOpenersForClosedTab(tabId: string) {
    for (const [id, openerId] of [...this.openerByTabId]) {
      if (id === tabId || openerId === tabId) this.forgetOpener(id);
    }
  }

  /** Puts a tab at a place of the list, or at its end; one that is in the list moves there. */
  @action place(tab: OpenTab, index = this.tabs.length) {
    this.tabs = this.tabs.filter((other) => other !== tab).toSpliced(index, 0, tab);
  }

  /** Fetches the code of threads, which is no part of the first download. Never rejects. */
  async loadThreads(): Promise<void> {
    if (this.ThreadClass) return;
    this.loadingThreads ??= fetchCode(() => import("../../conversation/thread/thread.ts")).then(
      action(({ Thread }) => {
        this.ThreadClass = Thread;
        this.loadError = null;
        this.wakeActiveThread();
      }),
      action((error) => {
        this.loadError = error;
        this.loadingThreads = null;
      }),
    );
    await this.loadingThreads;
  }

  /** Also for a thread in the background, which watches nothing until it is shown. Needs `loadThreads`. */
  openThreadContent(tab: ThreadTab): Thread {
    if (tab.content) return tab.content;
    if (!this.ThreadClass) throw this.loadError;
    const thread = new this.ThreadClass(() => tab.threadId, this.runtime);
    tab.bindContent(thread);
    return thread;
  }

  /** Takes a tab out of the list. When it was the active one, the one nearest to it in use follows. */
  protected remove(tab: OpenTab) {
    const position = this.visualTabOrder.indexOf(tab);
    this.tabs = this.tabs.filter((other) => other !== tab);
    this.selectionHistory = this.selectionHistory.filter((id) => id !== tab.id);
    this.dormantTabIds.delete(tab.id);
    if (this.activeTabId === tab.id) {
      const next = this.successorOf(tab.id, position);
      this.activeTabId = null;
      if (next) this.setActiveTab(next.id, { fromClose: true });
      else this.runtime.onActiveTabChanged?.();
    }
    this.pruneOpenersForClosedTab(tab.id);
  }

  private successorOf(tabId: string, position: number): OpenTab | undefined {
    const order = this.visualTabOrder;
    const openerId = this.openerByTabId.get(tabId);
    const openedBy = (id: string | undefined) =>
      id ? order.find((tab) => this.openerByTabId.get(tab.id) === id) : undefined;
    return (
      openedBy(tabId) ??
      openedBy(openerId) ??
      this.getTab(openerId) ??
      order[Math.min(position, order.length - 1)]
    );
  }

  private areRelated(oneId: string, otherId: string): boolean {
    const [ofOne, ofOther] = [oneId, otherId].map((id) => this.getOpener(id));
    if (oneId === otherId || ofOne === otherId || ofOther === oneId) return true;
    return ofOne !== null && ofOne === ofOther;
  }

  private wakeActiveThread() {
    const tab = this.activeThreadTab;
    if (!tab) return;
    if (tab.content) return tab.content.resume();
    if (!this.ThreadClass) return void this.loadThreads();
    this.openThreadContent(tab).init();
  }
}
