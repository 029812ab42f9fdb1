import { action, reaction } from "mobx";
import { isRecord, listOf, recordOf, textOf } from "../../../json.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { readJson } from "../../ground/storage/read-json.ts";
import type { RuntimeStorage } from "../../ground/storage/runtime-storage.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { isExtensionPage, isIncognitoPage } from "./config/stored-config.ts";
import { parseStoredTabConfig } from "./config/tab-config-schemas.ts";
import { singletonTabId } from "./config/tab-types.ts";
import { createTab } from "./create-tab.ts";
import type { OpenTab } from "./open-tab.ts";
import type { TabsStore } from "./tabs-store.ts";

export const tabWriteDelayMs = 100;

export interface PersistedPaneTabs {
  tabs: TabConfig[];
  /** Of the same tabs, place by place. */
  tabIds: string[];
  activeTabId: string | null;
  selectionHistory: readonly string[];
  openerByTabId: Record<string, string>;
}

/** The tabs of a list that is not open. Their configurations are as they lie there. */
export function readStoredTabs(storage: RuntimeStorage, key: string) {
  const { tabs, tabIds } = readJson(storage, key) ?? {};
  const ids = listOf(tabIds);
  return listOf(tabs).map((config, position) => ({
    id: textOf(ids[position]) ?? "",
    config: recordOf(config) as unknown as TabConfig,
  }));
}

/** Keeps a list of tabs in storage, under the key of the user and space that it belongs to. */
export class TabPersistence {
  /** Null while the list belongs to nobody; nothing is written then. */
  storageScopeKey: string | null = null;

  /** The list as it was last read or written. */
  private knownText = "";
  private stopWriter: Disposer | undefined;
  private stopWaiting: Disposer | undefined;

  constructor(
    private readonly store: TabsStore,
    private readonly runtime: AppRuntime,
  ) {}

  init() {
    this.stopWriter = reaction(
      () => this.currentPersistedState(),
      (state) => this.persist(state),
      { delay: tabWriteDelayMs },
    );
  }

  close() {
    this.pause();
    this.stopWriter?.();
  }

  pause() {
    this.flush();
    this.stopWaiting?.();
    this.storageScopeKey = null;
  }

  /** Writes at once what still waits for its turn. */
  flush() {
    if (this.storageScopeKey) this.persist(this.currentPersistedState());
  }

  /** Stores the list, and puts in its place the one of another key. */
  @action switchToKey(key: string) {
    this.pause();
    this.storageScopeKey = key;
    this.store.closeAll();
    this.restore(readJson(this.runtime.storage, key) ?? {});
    this.stopWaiting = whenIdle(() => this.openPinnedPages());
    this.knownText = JSON.stringify(this.currentPersistedState());
  }

  currentPersistedState(): PersistedPaneTabs {
    const { activeTabId, selectionHistory, openerByTabId } = this.store;
    const tabs = this.store.tabs.filter(({ config }) => !isIncognitoPage(config));
    const tabIds = tabs.map(({ id }) => id);
    const storedIds = new Set(tabIds);
    const isStored = (id: string) => storedIds.has(id);
    return {
      tabs: tabs.map(({ config }) => config),
      tabIds,
      activeTabId: activeTabId && isStored(activeTabId) ? activeTabId : null,
      selectionHistory,
      openerByTabId: Object.fromEntries([...openerByTabId].filter((ids) => ids.every(isStored))),
    };
  }

  private persist(state: PersistedPaneTabs) {
    const key = this.storageScopeKey;
    // Until it is known where those end up that are dragged away, they are still here.
    if (!key || this.store.awayTabs.length > 0) return;
    const text = JSON.stringify(state);
    if (text === this.knownText) return;
    this.knownText = text;
    this.runtime.storage.set(key, text);
  }

  private restore(stored: Record<string, unknown>) {
    const { store } = this;
    const tabIds = listOf(stored.tabIds);
    const tabs = new Map<unknown, OpenTab>();
    for (const [position, config] of listOf(stored.tabs).entries()) {
      const tab = this.restoreTab(config, textOf(tabIds[position]), position, tabs);
      if (tab) tabs.set(tab.id, tab);
    }
    const isOpen = (id: unknown): id is string => tabs.has(id);
    store.tabs = [...tabs.values()];
    store.dormantTabIds.replace(store.tabs.map(({ id }) => id));
    store.selectionHistory = listOf(stored.selectionHistory).filter(isOpen);
    const openers = isRecord(stored.openerByTabId) ? stored.openerByTabId : {};
    for (const [id, openerId] of Object.entries(openers)) {
      if (isOpen(id) && isOpen(openerId)) store.setOpener(id, openerId);
    }
    const active = tabs.get(stored.activeTabId) ?? store.tabs[0];
    if (active) store.select(active);
  }

  /** An alarm monitor or a mailbox is at work though nobody looks at it. */
  @action private openPinnedPages() {
    const { dormantTabIds, isTabPinned, tabs } = this.store;
    for (const { id, type } of tabs)
      if (type === "browser" && isTabPinned(id)) dormantTabIds.delete(id);
  }

  /** An entry that cannot be read costs no other. */
  private restoreTab(
    stored: unknown,
    storedId: string | undefined,
    position: number,
    taken: ReadonlyMap<unknown, OpenTab>,
  ): OpenTab | null {
    const { runtime, store } = this;
    try {
      const config = parseStoredTabConfig(stored);
      const { type } = config;
      // It goes on while another space shows, and ends with the program.
      if (isExtensionPage(config) && !runtime.browser.viewTabs.has(config.browserTabId ?? ""))
        return null;
      const id = singletonTabId(type, store.paneId) ?? (storedId || `restored-${type}-${position}`);
      if (store.excludedTabTypes.includes(type) || taken.has(id)) return null;
      return createTab(id, config, runtime);
    } catch (err) {
      runtime.logger.warn("tabs", "Failed to restore tabs:", { err });
      return null;
    }
  }
}
