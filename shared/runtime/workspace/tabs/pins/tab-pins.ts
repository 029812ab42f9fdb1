import { computed, computedStruct } from "mobx";
import type { TabConfig, ThreadTabConfig } from "../../../../types/tab-config.ts";
import type { ThreadTab } from "../../../conversation/thread/tab/thread-tab.ts";
import { type TabIcon, tabIconForConfig } from "../../../ground/icons/tab-icon.ts";
import { narrowed } from "../../../ground/stores/narrowed.ts";
import type { OpenTab } from "../open-tab.ts";
import type { PanePins } from "./pane-pins.ts";
import {
  findPinnedItemForConfig,
  newPinId,
  type PinnedItem,
  pinFormOf,
  pinMatchesConfig,
} from "./pinned-item.ts";

/** One slot of the strip. */
export type VisualTabEntry =
  { tab: OpenTab; pin?: PinnedItem } | { tab?: undefined; pin: PinnedItem };

/** The number that leads to the last slot, however many there are. */
export const lastSlotNumber = 9;

interface PinnableTabs {
  readonly tabs: readonly OpenTab[];
  readonly activeTabId: string | null;
  readonly tabIdsToSkipEntryAnimation: Set<string>;
}

/** The pins of a strip and its tabs: which stands for which, and the order in which both are drawn. */
export class TabPins {
  constructor(
    private readonly strip: PinnableTabs,
    private readonly pins: PanePins,
    private readonly makeShell: (id: string, config: ThreadTabConfig) => OpenTab,
  ) {}

  /** The pins, each with its tab if that is open, then the other tabs. */
  @computed get slots(): VisualTabEntry[] {
    const unplaced = new Set(this.strip.tabs);
    const pinned = this.pins.pinnedItems.map((pin): VisualTabEntry => {
      const tab = this.tabOf(pin);
      return tab && unplaced.delete(tab) ? { tab, pin } : { pin };
    });
    return [...pinned, ...[...unplaced].map((tab) => ({ tab }))];
  }

  @computed get order(): readonly OpenTab[] {
    return this.slots.flatMap(({ tab }) => tab ?? []);
  }

  /** By the id of a slot's pin, else of its tab. */
  @computedStruct get shortcutNumbers(): ReadonlyMap<string, number> {
    const ids = this.slots.map(({ pin, tab }) => (pin ?? tab)?.id ?? "");
    ids.splice(lastSlotNumber - 1, ids.length - lastSlotNumber);
    return new Map(ids.map((id, index) => [id, index + 1]));
  }

  /** Wakes an observer only when the answer changes. */
  isPinned(tabId: string): boolean {
    return narrowed(() => this.pinnedTabIds.has(tabId));
  }

  find(pinId: string): PinnedItem | undefined {
    return this.pins.pinnedItems.find(({ id }) => id === pinId);
  }

  pinOf(tab: OpenTab): PinnedItem | undefined {
    return this.pins.pinnedItems.find((pin) => represents(pin, tab));
  }

  pinOfConfig(config: TabConfig): PinnedItem | undefined {
    return findPinnedItemForConfig(this.pins.pinnedItems, config);
  }

  tabOf(pin: PinnedItem): OpenTab | undefined {
    const tabs = this.strip.tabs.filter((tab) => represents(pin, tab));
    // With no choice to make, the order of the strip does not depend on the active tab.
    if (tabs.length < 2) return tabs[0];
    return tabs.find(({ id }) => id === this.strip.activeTabId) ?? tabs[0];
  }

  /** Knows title and activity of a thread that is not open; no other pin has one. */
  shellOf({ id, config }: PinnedItem): ThreadTab | undefined {
    const { pinnedShells } = this.pins;
    if (config.type === "thread" && !pinnedShells.has(id)) {
      pinnedShells.set(id, this.makeShell(`pin-shell-${id}`, config) as ThreadTab);
    }
    return pinnedShells.get(id);
  }

  tabOrShellOf(pin: PinnedItem): OpenTab | undefined {
    return this.tabOf(pin) ?? this.shellOf(pin);
  }

  iconOf(pin: PinnedItem): TabIcon {
    const tab = this.tabOrShellOf(pin);
    if (!tab) return tabIconForConfig(pin.config);
    const isLoadingPage = tab.type === "browser" && tab.tabIcon.kind === "spinner";
    return isLoadingPage ? tabIconForConfig(tab.config) : tab.tabIcon;
  }

  pinTab(tabId: string) {
    const tab = this.getTab(tabId);
    if (tab && !this.pinOf(tab)) this.add(tab.config, tab.title, tabId);
  }

  pinConfig(config: TabConfig, title: string) {
    if (!this.pinOfConfig(config)) this.add(config, title);
  }

  unpin(pinId: string) {
    const pin = this.find(pinId);
    if (!pin) return;
    const tab = this.tabOf(pin);
    if (tab) this.strip.tabIdsToSkipEntryAnimation.add(tab.id);
    this.pins.unpin(pinId);
  }

  togglePin(tabId: string) {
    const tab = this.getTab(tabId);
    const pin = tab && this.pinOf(tab);
    if (pin) this.unpin(pin.id);
    else this.pinTab(tabId);
  }

  togglePinConfig(config: TabConfig, title: string) {
    const pin = this.pinOfConfig(config);
    if (pin) this.unpin(pin.id);
    else this.add(config, title);
  }

  /** Gives the pin of one tab the place of that of another. */
  movePinOf(tab: OpenTab, target: OpenTab) {
    const { pinnedItems } = this.pins;
    const indexOf = (open: OpenTab) => pinnedItems.findIndex((pin) => this.tabOf(pin) === open);
    this.pins.move(indexOf(tab), indexOf(target));
  }

  @computed private get pinnedTabIds(): ReadonlySet<string> {
    return new Set(this.strip.tabs.filter((tab) => this.pinOf(tab)).map(({ id }) => id));
  }

  private getTab(tabId: string): OpenTab | undefined {
    return this.strip.tabs.find(({ id }) => id === tabId);
  }

  private add(config: TabConfig, title: string, tabId?: string) {
    this.pins.add({ id: newPinId(), config: pinFormOf(config, title), title, tabId });
  }
}

export function represents(pin: PinnedItem, tab: Pick<OpenTab, "id" | "config">): boolean {
  return pin.tabId === tab.id || pinMatchesConfig(pin.config, tab.config);
}
