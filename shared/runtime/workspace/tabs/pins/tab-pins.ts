import { action, computed, computedStruct } from "mobx";
import type { TabConfig, TabType, ThreadTabConfig } from "../../../../types/tab-config.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { ThreadTab } from "../../../conversation/thread/tab/thread-tab.ts";
import { type TabIcon, tabIconForConfig } from "../../../ground/icons/tab-icon.ts";
import { narrowed } from "../../../ground/stores/narrowed.ts";
import { createTab } from "../create-tab.ts";
import type { OpenTab } from "../open-tab.ts";
import { tabSnapshotKey } from "../tab-snapshot-key.ts";
import { TabList } from "../thread-contents.ts";
import type { PanePins } from "./pane-pins.ts";
import { pinnedItemSubtitle } from "./pin-subtitle.ts";
import {
  appIdOf,
  findPinnedItemForConfig,
  newPinId,
  type PinnedItem,
  pinConfigMatchesTab,
  pinFormOf,
} from "./pinned-item.ts";

/** One slot of the strip. */
export type VisualTabEntry =
  { tab: OpenTab; pin?: PinnedItem } | { tab?: undefined; pin: PinnedItem };

export interface TabCard {
  id: string;
  title: string;
  type: TabType;
  active: boolean;
  pinned: boolean;
  previewKey: string;
  canClose: boolean;
}

/** The number that leads to the last slot, however many there are. */
const lastSlotNumber = 9;

/** A list of tabs as its strip shows it: the pins, each with its tab if that is open, then the others. */
export abstract class PinnedTabList extends TabList {
  /** Tabs that come back from a pin's slot, and so are not new to the strip. */
  readonly tabIdsToSkipEntryAnimation = new Set<string>();
  private readonly linkOpeners = new WeakMap<OpenTab, OpenTab>();

  constructor(
    runtime: AppRuntime,
    readonly pins: PanePins,
  ) {
    super(runtime);
  }

  abstract openTab(config: TabConfig): OpenTab;
  abstract canCloseTab(tabId: string): boolean;

  get pinnedItems(): readonly PinnedItem[] {
    return this.pins.pinnedItems;
  }

  get visiblePinnedItems(): readonly PinnedItem[] {
    return this.pinnedItems;
  }

  @computed get visualEntries(): VisualTabEntry[] {
    const unplaced = new Set(this.tabs);
    const pinned = this.pinnedItems.map((pin): VisualTabEntry => {
      const tab = this.findOpenTabForPin(pin);
      return tab && unplaced.delete(tab) ? { tab, pin } : { pin };
    });
    return [...pinned, ...[...unplaced].map((tab) => ({ tab }))];
  }

  @computed get visualTabOrder(): readonly OpenTab[] {
    return this.visualEntries.flatMap(({ tab }) => tab ?? []);
  }

  /** By the id of a slot's pin, else of its tab. */
  @computedStruct get visualShortcutNumbers(): ReadonlyMap<string, number> {
    const ids = this.visualEntries.map(({ pin, tab }) => (pin ?? tab)?.id ?? "");
    ids.splice(lastSlotNumber - 1, ids.length - lastSlotNumber);
    return new Map(ids.map((id, index) => [id, index + 1]));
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

  /** Wakes an observer only when the answer changes. */
  isTabPinned(tabId: string): boolean {
    return narrowed(() => this.pinnedTabIds.has(tabId));
  }

  isTabRepresentedByPin(tab: OpenTab): boolean {
    return this.pinOf(tab) !== undefined;
  }

  canPinTab(tabId: string): boolean {
    return this.getTab(tabId) !== undefined;
  }

  isConfigPinned(config: TabConfig): boolean {
    return findPinnedItemForConfig(this.pinnedItems, config) !== undefined;
  }

  findOpenTabForPin(pin: PinnedItem): OpenTab | undefined {
    const tabs = this.tabs.filter((tab) => represents(pin, tab));
    // With no choice to make, the order of the strip does not depend on the active tab.
    if (tabs.length < 2) return tabs[0];
    return tabs.find(({ id }) => id === this.activeTabId) ?? tabs[0];
  }

  getStoreForPin(pin: PinnedItem): OpenTab | undefined {
    return this.findOpenTabForPin(pin) ?? this.getShellForPin(pin);
  }

  /** Only the pin of a thread has one. */
  getShellForPin({ id, config }: PinnedItem): ThreadTab | undefined {
    const { pinnedShells } = this.pins;
    if (config.type === "thread" && !pinnedShells.has(id)) {
      pinnedShells.set(id, this.makeShell(id, config));
    }
    return pinnedShells.get(id);
  }

  getIconForPin(pin: PinnedItem): TabIcon {
    const tab = this.getStoreForPin(pin);
    if (!tab) return tabIconForConfig(pin.config);
    const isLoadingPage = tab.type === "browser" && tab.tabIcon.kind === "spinner";
    return isLoadingPage ? tabIconForConfig(tab.config) : tab.tabIcon;
  }

  getSubtitleForPin(pin: PinnedItem): string | null {
    return pinnedItemSubtitle(this, pin);
  }

  pinTab(tabId: string) {
    const tab = this.getTab(tabId);
    if (!tab || this.isTabRepresentedByPin(tab)) return;
    const { config, title } = tab;
    this.pins.add({ id: newPinId(), config: pinFormOf(config, title), title, tabId });
  }

  pinConfig(config: TabConfig, title: string) {
    if (this.isConfigPinned(config)) return;
    this.pins.add({ id: newPinId(), config: pinFormOf(config, title), title });
  }

  unpinItem(pinId: string) {
    const pin = this.getPin(pinId);
    if (!pin) return;
    const tab = this.findOpenTabForPin(pin);
    if (tab) this.tabIdsToSkipEntryAnimation.add(tab.id);
    this.pins.unpin(pinId);
  }

  togglePin(tabId: string) {
    const tab = this.getTab(tabId);
    const pin = tab && this.pinOf(tab);
    if (pin) this.unpinItem(pin.id);
    else this.pinTab(tabId);
  }

  togglePinConfig(config: TabConfig, title: string) {
    const pin = findPinnedItemForConfig(this.pinnedItems, config);
    if (pin) this.unpinItem(pin.id);
    else this.pinConfig(config, title);
  }

  reorderPins(from: number, to: number) {
    this.pins.move(from, to);
  }

  @action activatePin(pinId: string) {
    const pin = this.getPin(pinId);
    if (!pin) return;
    const appId = appIdOf(pin.config);
    const open = appId
      ? this.tabsOfType("app").find((tab) => tab.appId === appId)
      : this.findOpenTabForPin(pin);
    if (open) return void (open === this.activeTab || this.setActiveTab(open.id));
    const config = pinFormOf(pin.config, pin.title);
    const tab = this.openTab(this.runtime.panes.besideOtherWindows(config));
    if (!pinConfigMatchesTab(pin.config, tab)) this.pins.bindToTab(pinId, tab.id);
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

  /** Gives a tab that place in `visualTabOrder`, or the nearest one behind the pins. */
  placeVisually(tab: OpenTab, position: number) {
    const isOther = (other: OpenTab) => other !== tab;
    const behind = this.visualTabOrder.filter(isOther).slice(position);
    const next = behind.find((other) => !this.isTabRepresentedByPin(other));
    this.place(tab, next && this.tabs.filter(isOther).indexOf(next));
  }

  /** Puts a tab behind the one whose link it shows, and behind all that has been opened from there before. */
  placeBehindOpener(tab: OpenTab, openerId: string) {
    const opener = this.getTab(openerId);
    if (!opener || opener === tab) return;
    this.linkOpeners.set(tab, opener);
    const others = this.visualTabOrder.filter((other) => other !== tab);
    const family = new Set([opener]);
    const isBefore = (other: OpenTab) => {
      const parent = this.linkOpeners.get(other);
      if (parent && family.has(parent)) family.add(other);
      return family.has(other) || this.isTabRepresentedByPin(other);
    };
    const start = others.indexOf(opener);
    const length = others.slice(start).findIndex((other) => !isBefore(other));
    this.placeVisually(tab, length < 0 ? others.length : start + length);
  }

  @computed private get pinnedTabIds(): ReadonlySet<string> {
    return new Set(this.tabs.filter((tab) => this.isTabRepresentedByPin(tab)).map(({ id }) => id));
  }

  private getPin(pinId: string): PinnedItem | undefined {
    return this.pinnedItems.find(({ id }) => id === pinId);
  }

  private pinOf(tab: OpenTab): PinnedItem | undefined {
    return this.pinnedItems.find((pin) => represents(pin, tab));
  }

  /** An action, since a view may be the first to ask. */
  @action private makeShell(pinId: string, config: ThreadTabConfig): ThreadTab {
    return createTab(`pin-shell-${pinId}`, config, this.runtime) as ThreadTab;
  }

  private activateEntry(entry: VisualTabEntry | undefined): boolean {
    if (entry?.tab) this.setActiveTab(entry.tab.id);
    else if (entry) this.activatePin(entry.pin.id);
    return entry !== undefined;
  }
}

function represents(pin: PinnedItem, tab: OpenTab): boolean {
  return pin.tabId === tab.id || pinConfigMatchesTab(pin.config, tab);
}
