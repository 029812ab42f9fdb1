import { action, observable, reaction } from "mobx";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import { TabsStore, type TabsStoreOptions } from "../tabs/tabs-store.ts";
import type { PaneId } from "./open-defaults.ts";
import { PaneHistory } from "./pane-history.ts";

interface PaneOptions extends TabsStoreOptions {
  initiallyVisible: boolean;
}

/** One of the two columns of a window, with its tabs. */
export class Pane {
  readonly id: PaneId;
  readonly tabs: TabsStore;
  readonly history = new PaneHistory((config) => this.open(config));
  @observable accessor visible: boolean;
  /** It has the room of both. */
  @observable accessor maximized = false;
  @observable accessor focused = false;
  /** Whether the last change of `visible` or `maximized` is to be animated. */
  @observable accessor layoutAnimated = true;

  protected readonly disposers = new Disposers();

  constructor(
    protected readonly runtime: AppRuntime,
    private readonly options: PaneOptions,
  ) {
    this.id = options.paneId;
    this.tabs = new TabsStore(runtime, options);
    this.visible = options.initiallyVisible;
  }

  init() {
    this.tabs.init();
    this.disposers.add(
      reaction(
        () => this.activeTab,
        (tab) => tab && tab.type !== "new" && this.history.record(tab.config),
      ),
    );
  }

  close() {
    this.disposers.dispose();
    this.tabs.close();
  }

  get activeTab(): OpenTab | null {
    return this.tabs.activeTab;
  }

  /** Null while something else lies over it. */
  get shownTab(): OpenTab | null {
    return this.activeTab;
  }

  /** What was typed in the page of an app is gone as soon as that leaves the document. */
  get holdsUsedPage(): boolean {
    return this.tabs.tabs.some((tab) => tab.type === "app" && tab.isUsed);
  }

  accepts({ type }: TabConfig): boolean {
    return this.options.acceptedTabTypes.includes(type);
  }

  requireAccepts(config: TabConfig) {
    if (!this.accepts(config))
      throw new Error(`Pane ${this.id} does not accept ${config.type} tabs`);
  }

  @action open(config: TabConfig): OpenTab {
    this.requireAccepts(config);
    this.visible = true;
    const tab = this.tabs.openTab(config);
    this.focused = true;
    return tab;
  }

  /** Runs before a tab that is open already answers a request. */
  prepareExistingOpen(config: TabConfig, tab: OpenTab, _activate: boolean) {
    if (tab.type === "thread" && config.type === "thread" && config.scrollToMessageId) {
      tab.scrollTo(config);
    } else if (tab.type === "app" && config.type === "app" && config.viewMode) {
      tab.setViewMode(config.viewMode);
    } else if (tab.type === "desktop" && config.type === "desktop" && config.sessionId) {
      // Whoever only goes back to a tab has it as they left it.
      if (config !== tab.config) tab.resetForOpen(config);
    }
  }

  @action setVisible(visible: boolean, { animate = true } = {}) {
    this.layoutAnimated = animate;
    this.visible = visible;
    if (!visible) this.maximized = false;
  }

  @action setMaximized(maximized: boolean, { animate = true } = {}) {
    this.layoutAnimated = animate;
    this.maximized = maximized;
    if (maximized) this.visible = true;
  }

  @action setFocused(focused: boolean) {
    this.focused = focused;
  }

  /** Puts the tabs of another user or space in place of the open ones. */
  @action switchToScope(scope: string) {
    this.tabs.pins.switchToScope(scope);
    this.history.clear();
    this.tabs.persistence.switchToKey(`${scope}:${this.id}`);
  }

  /** Closes everything; what is stored stays. */
  @action reset() {
    this.tabs.persistence.pause();
    this.tabs.closeAll();
    this.tabs.pins.switchToScope(null);
    this.history.clear();
    this.setVisible(this.options.initiallyVisible);
    this.maximized = this.focused = false;
  }
}
