import { action, computed, observable, observableRef } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import { ThreadTab, type ThreadTabConfig } from "../thread/tab/thread-tab.ts";
import type { Thread } from "../thread/thread.ts";

/** What a tab asks before it closes, while something still runs in it. */
export interface TabCloseConfirm {
  title: string;
  subtitle?: string;
  options: { id: string; label: string; kind: "cancel" | "default" | "destructive"; run(): void }[];
}

/** The tabs of a pane; so far all show threads. Only the active one watches anything. */
export class TabsStore {
  @observableRef accessor tabs: readonly ThreadTab[] = [];
  @observable accessor activeTabId: string | null = null;
  /** The tab that was selected last comes last. */
  @observableRef accessor selectionHistory: readonly string[] = [];
  /** Why the code of threads has not arrived. */
  @observableRef accessor loadError: unknown = null;
  /** A placeholder: a thread closes without a question. */
  readonly activeCloseConfirm: { tab: { id: string }; confirm: TabCloseConfirm } | null = null;

  private ThreadClass: typeof Thread | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  @computed get activeTab(): ThreadTab | null {
    return this.tabs.find(({ id }) => id === this.activeTabId) ?? null;
  }

  getThreadTab(threadId: string): ThreadTab | undefined {
    return this.tabs.find((tab) => tab.threadId === threadId);
  }

  /** Leaves the active tab as it is. */
  @action addTab(config: ThreadTabConfig, id: string = crypto.randomUUID()): ThreadTab {
    const tab = new ThreadTab(id, config, this.runtime);
    this.tabs = [...this.tabs, tab];
    return tab;
  }

  @action setActiveTab(tabId: string) {
    if (tabId === this.activeTabId || !this.tabs.some(({ id }) => id === tabId)) return;
    this.activeTab?.content?.suspend();
    this.activeTabId = tabId;
    this.selectionHistory = [...this.selectionHistory.filter((id) => id !== tabId), tabId];
    this.wakeActiveTab();
  }

  /** The tab that was selected before takes the place of the active one. */
  @action closeTab(tabId: string) {
    const tab = this.tabs.find(({ id }) => id === tabId);
    if (!tab) return;
    this.remove(tab);
    const nextId = this.selectionHistory.at(-1) ?? this.tabs.at(-1)?.id;
    if (nextId && !this.activeTabId) this.setActiveTab(nextId);
  }

  @action closeAll() {
    for (const tab of this.tabs) this.remove(tab);
  }

  /** Fetches the code of threads, which is no part of the first download. Never rejects. */
  async loadThreads(): Promise<void> {
    if (this.ThreadClass) return;
    await import("../thread/thread.ts").then(
      action(({ Thread }) => {
        if (this.ThreadClass) return;
        this.ThreadClass = Thread;
        this.loadError = null;
        this.wakeActiveTab();
      }),
      action((error) => {
        this.loadError = error;
      }),
    );
  }

  private wakeActiveTab() {
    const tab = this.activeTab;
    if (!tab) return;
    if (tab.content) return tab.content.resume();
    if (!this.ThreadClass) return void this.loadThreads();
    const thread = new this.ThreadClass(() => tab.threadId, this.runtime);
    tab.bindContent(thread);
    thread.init();
  }

  private remove(tab: ThreadTab) {
    tab.content?.close();
    tab.dispose();
    this.tabs = this.tabs.filter((other) => other !== tab);
    this.selectionHistory = this.selectionHistory.filter((id) => id !== tab.id);
    if (this.activeTabId === tab.id) this.activeTabId = null;
  }
}
