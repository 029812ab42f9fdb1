import { action, compareStructural, computed, reaction } from "mobx";
import type { AppRuntime } from "../app-runtime.ts";
import type { Disposer } from "../disposers.ts";
import { TabsStore } from "../tabs/tabs-store.ts";
import { type ThreadTab, type ThreadTabConfig, threadTabConfig } from "../thread/tab/thread-tab.ts";

/** The column that shows one conversation; when it has no other, the main one. */
export class ChatPane {
  readonly id = "chat";
  readonly tabs: TabsStore;
  readonly focused: boolean = true;

  constructor(private readonly runtime: AppRuntime) {
    this.tabs = new TabsStore(runtime);
  }

  get activeTab(): ThreadTab | null {
    return this.tabs.activeTab;
  }

  get tab(): ThreadTab | null {
    return this.activeTab;
  }

  @computed get threadId(): string | null {
    return this.tab?.threadId ?? null;
  }

  /** A thread has one tab at most. */
  @action open(config: ThreadTabConfig, { activate = true } = {}): ThreadTab {
    const existing = this.tabs.getThreadTab(config.threadId);
    const tab = existing ?? this.tabs.addTab(config);
    if (activate) this.tabs.setActiveTab(tab.id);
    if (config.scrollToMessageId) existing?.scrollTo(config);
    return tab;
  }

  /** Null when the main thread has to be made first; it opens then, unless another has meanwhile. */
  openMain(): ThreadTab | null {
    const { agents, logger, syncStatus, thread } = this.runtime;
    if (thread.main.id) return this.open(threadTabConfig(thread.main.id, "Tovane"));
    // Before the first sync the thread may only be on its way, and a new row would overwrite it.
    if (!agents.spaceAssistant || !syncStatus.hasSynced) return null;
    const shown = this.tab;
    agents
      .showInChats(agents.spaceAssistant.id, () => this.tab === shown)
      .catch((err) => logger.warn("panes", "Failed to open the main thread", { err }));
    return null;
  }

  closeThread(threadId: string) {
    if (this.tab?.threadId === threadId) this.tabs.closeTab(this.tab.id);
  }

  fillWhenEmpty(): Disposer {
    const { agents, syncStatus, thread } = this.runtime;
    return reaction(
      () => !this.tab && [thread.main.id, agents.spaceAssistant?.id, syncStatus.hasSynced],
      (isEmpty) => isEmpty && this.openMain(),
      { fireImmediately: true, equals: compareStructural },
    );
  }
}
