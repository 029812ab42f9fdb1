/*
 * Keeps the chat pane and the sidebar pins in step with the signed-in user and the current space.
 * When `scopeKey` changes, `switchToScope` empties everything and then attaches storage, row
 * watches and the filling of an empty pane for the new scope. Requests to open something come in
 * through `navigation` and end in the chat pane or in the system browser. The methods that take a
 * tab id first look for the store that holds it.
 */
import { action, computed, reaction } from "mobx";
import type { PaneSnapshot, TabConfig } from "../../types/windows.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { Disposers } from "../disposers.ts";
import type { RuntimeModule } from "../runtime-module.ts";
import { persistTabs } from "../tabs/tab-persistence.ts";
import { watchTabRows } from "../tabs/tab-row-watches.ts";
import type { TabsStore } from "../tabs/tabs-store.ts";
import { type ThreadTab, type ThreadTabConfig, threadTabConfig } from "../thread/tab/thread-tab.ts";
import { ChatPane } from "./chat-pane.ts";
import type { PaneId } from "./open-defaults.ts";
import { SidebarPins } from "./sidebar-pins.ts";

interface OpenRequest {
  config: TabConfig;
  target?: PaneId;
  activate?: boolean;
}

/**
 * What a window has open, for each user and space. The work area is still to come: what concerns it
 * does nothing, every thread opens in the chat pane, and tabs of other types do not open.
 */
export class PaneStore implements RuntimeModule {
  readonly chat: ChatPane;
  readonly work = { visible: false, maximized: false, setVisible(_isVisible: boolean) {} };
  readonly activePaneId: PaneId = "chat";
  readonly sidebarPins = new SidebarPins();
  readonly navigation = {
    openResource: (request: OpenRequest) => this.openResource(request),
    // The options are ignored: the address leaves the window, so there is no tab to activate.
    smartOpenUrl: async (url: string, _options?: { activate?: boolean }): Promise<void> =>
      this.runtime.utils.openSystemBrowser(url),
  };

  private readonly disposers = new Disposers();
  /**
   * Lives as long as one scope and is emptied by `reset`, while `disposers` holds the reaction
   * that switches scopes until `close`.
   */
  private readonly scopeWatches = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.chat = new ChatPane(runtime);
  }

  init() {
    this.disposers.add(
      reaction(
        () => this.scopeKey,
        (scope) => this.switchToScope(scope),
        { fireImmediately: true },
      ),
    );
  }

  close() {
    // The scope reaction goes first, so that no change of user or space can fill the store again
    // after the reset.
    this.disposers.dispose();
    this.reset();
  }

  get all(): ChatPane[] {
    return [this.chat];
  }

  get tabStores(): TabsStore[] {
    return this.all.map((pane) => pane.tabs);
  }

  get activePane(): ChatPane {
    return this.chat;
  }

  get appSurfaceOpen(): boolean {
    return this.runtime.settings.isOpen || this.runtime.customize.isOpen;
  }

  @computed get scopeKey(): string | null {
    const { session, space } = this.runtime;
    if (!session.user || !space.currentSpaceId) return null;
    // User "u1" in space "s2" gives "tabs:user:u1:s2", and the chat pane's tabs are stored under
    // that key with ":chat" added. Changing the format would leave stored tabs behind under their
    // old keys.
    return `tabs:user:${session.user.id}:${space.currentSpaceId}`;
  }

  get snapshot(): PaneSnapshot {
    return {
      activePaneId: this.activePaneId,
      chat: { threadId: this.chat.threadId },
      work: { visible: false, activeTabId: null, tabIds: [], tabs: [] },
    };
  }

  async restoreSnapshot({ chat }: PaneSnapshot): Promise<void> {
    // Only the chat thread is taken from the snapshot. It opens as the active tab, and a snapshot
    // without one changes nothing.
    if (chat.threadId) this.chat.open(threadTabConfig(chat.threadId));
  }

  /** Closes everything; what is stored stays. */
  @action reset() {
    // Must come before the tabs close. Otherwise the watches would see an empty pane, which could
    // be stored as the user's choice or filled with the main thread again.
    this.scopeWatches.dispose();
    this.chat.tabs.closeAll();
    this.sidebarPins.clear();
  }

  getTabStoreByTabId(tabId: string): TabsStore | undefined {
    return this.tabStores.find((store) => store.tabs.some(({ id }) => id === tabId));
  }

  activateTabById(tabId: string): boolean {
    const store = this.getTabStoreByTabId(tabId);
    store?.setActiveTab(tabId);
    // False means that no pane holds the tab and nothing was done; `closeTabById` answers in the
    // same way.
    return store !== undefined;
  }

  closeTabById(tabId: string): boolean {
    const store = this.getTabStoreByTabId(tabId);
    store?.closeTab(tabId);
    return store !== undefined;
  }

  listPanes() {
    return this.all.map(({ id: paneId, tabs: { tabs, activeTabId } }) => ({
      paneId,
      isActive: paneId === this.activePaneId,
      tabs: tabs.map(({ id, type, title }) => ({
        tabId: id,
        type,
        title,
        isActive: id === activeTabId,
      })),
    }));
  }

  setActivePane(_paneId: PaneId) {}

  setPaneMaximized(_paneId: PaneId, _isMaximized: boolean) {}

  focusBrowserTab(_browserTabId: string) {}

  /**
   * Returns null for a type that does not open. With `activate` false the thread opens in the
   * background and the settings stay as they are.
   */
  private openResource({ config, activate = true }: OpenRequest): ThreadTab | null {
    if (config.type !== "thread") return null;
    // The main thread, which fills an empty pane by itself, takes nobody out of the settings.
    if (activate && this.chat.tab) this.runtime.settings.close();
    // The check of `type` above is what justifies this cast.
    return this.chat.open(config as ThreadTabConfig, { activate });
  }

  private switchToScope(scope: string | null) {
    const { space, storage } = this.runtime;
    const { tabs } = this.chat;
    // Runs for a null scope too, so signing out or leaving a space empties the pane.
    this.reset();
    if (!scope || !space.currentSpaceId) return;
    void tabs.loadThreads();
    // The order counts: `fillWhenEmpty` looks at the pane as soon as it is called, and by then
    // `persistTabs` has been called for this scope.
    this.scopeWatches.add(
      persistTabs(tabs, storage, `${scope}:chat`),
      watchTabRows(this.runtime, tabs, space.currentSpaceId),
      this.chat.fillWhenEmpty(),
    );
  }
}
