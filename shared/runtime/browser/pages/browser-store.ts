import { action, observable } from "mobx";
import type { BrowserEngineFacade } from "../../../browser/engine-facade.ts";
import type { EditAction, EngineTabStatus, TabMessage } from "../../../types/browser-engine.ts";
import type { BrowserTabConfig, TabConfigOf } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { Listeners } from "../../ground/stores/listeners.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { FindDriver } from "../../workspace/find/find-bar-store.ts";
import type { OpenOptions } from "../../workspace/panes/open-defaults.ts";
import type { BrowserListType, OpenTab } from "../../workspace/tabs/open-tab.ts";
import type { AdblockStore } from "../adblock/adblock-store.ts";
import type { BrowserDownloadsStore } from "../downloads/downloads-store.ts";
import { PlaceholderTab } from "../placeholders/tab.ts";
import type { BrowserTab } from "../tab/browser-tab.ts";
import type { PageView } from "./page-view.ts";
import type { WebPage } from "./web-page.ts";

export interface PageRequest extends Omit<BrowserTabConfig, "type"> {
  url: string;
  openIntent?: OpenOptions;
  isByAgent?: boolean;
}

/** The web pages of a window's tabs. Where there is no engine, there are none. */
export class BrowserStore implements RuntimeModule {
  /** By the ids of the pages. */
  readonly viewTabs = observable.map<string, WebPage>([], { deep: false });
  /** Their rows go a moment later. */
  readonly closedTabIds = observable.set<string>();
  /** Whose page has the keyboard, or had it last. */
  @observable accessor focusedBrowserTabId: string | null = null;
  @observable accessor htmlFullScreenTabId: string | null = null;

  private readonly contentElements = new Map<string, () => HTMLElement | null>();
  protected readonly tabMessages = new Listeners<{ browserTabId: string; message: TabMessage }>();
  /** By which the agent uses pages. */
  readonly browserEngine: BrowserEngineFacade | null = null;

  /** Null where there is no engine. */
  readonly downloads: BrowserDownloadsStore | null = null;
  readonly adblock: AdblockStore | null = null;

  constructor(protected readonly runtime: AppRuntime) {}

  init() {}
  close() {}

  /** The user leaves the window, and whoever comes next finds none of their pages. */
  reset() {}

  createTab(id: string, config: TabConfigOf<"browser" | BrowserListType>): OpenTab {
    // It only names what it points to.
    return new PlaceholderTab(id, config) as unknown as OpenTab;
  }

  /** Answers the id of the page that it has opened, or that showed already. */
  async openUrl(_request: PageRequest): Promise<string | null> {
    return null;
  }

  /** Makes the page of a tab. Null where there is no engine. */
  ensureBrowserTab(_browserTabId: string): PageView | null {
    return null;
  }

  hasLiveView(_browserTabId: string): boolean {
    return false;
  }

  /** Null for a page that has none of its own here. */
  sessionIdOf(_browserTabId: string): string | null {
    return null;
  }

  /** Of the pages that the agent may use: those of the user in the space that is open, but for incognito ones. */
  async findTabForAgent(_browserTabId: string): Promise<EngineTabStatus | null> {
    return null;
  }

  activateBrowserTab(_tab: BrowserTab) {}

  /** Closes the tabs that show the page too, unless `closeViewers` is false. */
  async closeBrowserTab(
    browserTabId: string,
    _options: { closeViewers?: boolean } = {},
  ): Promise<void> {
    this.forget(browserTabId);
  }

  /** False when the user stays. */
  async navigateView(_browserTabId: string, _url: string): Promise<boolean> {
    return false;
  }

  /**
   * Whether something would be lost with the page. When that is to come back, what can't be kept of it counts too. Null for
   * one that is too busy to answer.
   */
  async asksBeforeLeaving(_browserTabId: string, _comesBack = false): Promise<boolean | null> {
    return false;
  }

  /** The page has gone to another window. */
  letGo(_browserTabId: string) {}

  /**
   * Goes to what the user has chosen, and gives the page the keyboard, unless they write elsewhere by then. False when the
   * user stays.
   */
  async visit(browserTabId: string, url: string, writesElsewhere = () => false): Promise<boolean> {
    const { borrowedKeyboard } = this.runtime.shortcut;
    borrowedKeyboard.awaitPage();
    this.markTypedNavigation(browserTabId);
    const isOnItsWay = await this.navigateView(browserTabId, url);
    if (!isOnItsWay) borrowedKeyboard.noteMissingPage();
    else if (!writesElsewhere()) this.focusPage(browserTabId);
    return isOnItsWay;
  }

  /** Whether a page may go; it may hold something that was typed there. */
  async mayLeave(_browserTabId: string, _comesBack = false): Promise<boolean> {
    return true;
  }

  /** Whether a page may end that another window of the program may show. */
  async mayEnd(browserTabId: string): Promise<boolean> {
    return this.mayLeave(browserTabId);
  }

  /** What searches the page, and tells its tabs what it finds. */
  finderOf(_browserTabId: string): FindDriver | null {
    return null;
  }

  /** The partition of the open space's profile. Fails while that is not known. */
  resolvePartition(): string {
    throw new Error("Cannot resolve browser partition: there is no browser");
  }

  /** Null for a space whose profile is not known. */
  getProfileIdForSpace(_spaceId: string): string | null {
    return null;
  }

  async profilePartitionForSpace(_spaceId: string): Promise<string> {
    return this.resolvePartition();
  }

  /** Runs beside the scripts of the site, which it neither sees nor calls. */
  async executeJS(_browserTabId: string, _script: string): Promise<unknown> {
    throw new Error("This page is not open.");
  }

  async insertCSS(_browserTabId: string, _css: string): Promise<void> {
    throw new Error("This page is not open.");
  }

  /** For what scripts of ours in that page tell. */
  subscribeToTabMessages(browserTabId: string, listener: (message: TabMessage) => void): Disposer {
    return this.subscribeToAllTabMessages((told) => {
      if (told.browserTabId === browserTabId) listener(told.message);
    });
  }

  readonly subscribeToAllTabMessages = (
    listener: (told: { browserTabId: string; message: TabMessage }) => void,
  ): Disposer => this.tabMessages.add(listener);

  // ---- what the user does with a page

  /** Gives it the keyboard. */
  focusPage(_browserTabId: string) {}
  /** Leads to what Tab would reach next in the page, or to the last thing in it. */
  stepIntoPage(_browserTabId: string, _isBackwards: boolean) {}
  /** Copies what is selected there, and the like. */
  editPage(_browserTabId: string, _action: EditAction) {}
  /** As the user would, in the field where they are. */
  pressKey(_browserTabId: string, _key: string) {}
  /** While a list lies at a field of the page, its keys go to that. */
  setListKeys(_browserTabId: string, _isOn: boolean) {}
  setZoom(_browserTabId: string, _level: number) {}
  openDevTools(_browserTabId: string) {}
  setAudioMuted(_browserTabId: string, _muted: boolean) {}
  goBack(_browserTabId: string) {}
  goForward(_browserTabId: string) {}
  stop(_browserTabId: string) {}
  async reload(_browserTabId: string): Promise<void> {}
  /** What a page that was open, visited or bookmarked has named as its sign; else another one of its site. */
  faviconOf(_url: string): string | null {
    return null;
  }

  /** Its next visit counts as typed. */
  markTypedNavigation(_browserTabId: string) {}

  /** Answers what takes the element back. */
  registerTabContentElement(tabId: string, getElement: () => HTMLElement | null): () => void {
    this.contentElements.set(tabId, getElement);
    return () => {
      if (this.contentElements.get(tabId) === getElement) this.contentElements.delete(tabId);
    };
  }

  /** Where the tab is drawn; null while it has no view. */
  tabContentElement(tabId: string): HTMLElement | null {
    return this.contentElements.get(tabId)?.() ?? null;
  }

  @action protected forget(browserTabId: string) {
    this.viewTabs.delete(browserTabId);
    if (this.focusedBrowserTabId === browserTabId) this.focusedBrowserTabId = null;
    if (this.htmlFullScreenTabId === browserTabId) this.htmlFullScreenTabId = null;
  }
}
