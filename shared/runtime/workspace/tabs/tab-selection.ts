import { action, computed, observable } from "mobx";
import { moved } from "../../../moved.ts";
import { narrowed } from "../../ground/stores/narrowed.ts";
import type { OpenTab } from "./open-tab.ts";
import { PinnedTabList } from "./pins/tab-pins.ts";

/** Lets the user take several tabs of a strip at once, to move or to close them. */
export abstract class SelectableTabList extends PinnedTabList {
  /** In the order in which they were selected. */
  readonly selectedTabIds = observable.set<string>();
  /** Where a range starts. */
  lastSelectedTabId: string | null = null;

  abstract closeTab(tabId: string): void;

  get selectedTabCount(): number {
    return this.selectedTabIds.size;
  }

  @computed get hasMultiSelection(): boolean {
    return this.selectedTabCount > 1;
  }

  /** Wakes an observer only when the answer changes. */
  isTabSelected(tabId: string): boolean {
    return narrowed(() => this.selectedTabIds.has(tabId));
  }

  isInMultiSelection(tabId: string): boolean {
    return this.isTabSelected(tabId) && this.hasMultiSelection;
  }

  /** The tabs that move when this one is dragged. */
  dragGroupFor(tabId: string): OpenTab[] {
    const isGroup = this.isInMultiSelection(tabId);
    return this.tabs.filter(({ id }) => (isGroup ? this.selectedTabIds.has(id) : id === tabId));
  }

  @action toggleTabSelection(tabId: string) {
    if (!this.selectedTabIds.delete(tabId)) this.selectedTabIds.add(tabId);
    this.lastSelectedTabId = tabId;
  }

  @action selectRange(tabId: string) {
    this.selectedTabIds.clear();
    this.addRangeToSelection(tabId);
  }

  @action addRangeToSelection(tabId: string) {
    const ids = this.visualTabOrder.map(({ id }) => id);
    const ends = [this.lastSelectedTabId ?? this.activeTabId ?? "", tabId];
    const [first = -1, last = -1] = ends.map((id) => ids.indexOf(id)).sort((a, b) => a - b);
    for (const id of first < 0 ? [tabId] : ids.slice(first, last + 1)) this.selectedTabIds.add(id);
    this.lastSelectedTabId = tabId;
  }

  /** The next range starts at the active tab. */
  @action clearTabSelection() {
    this.selectedTabIds.clear();
    this.lastSelectedTabId = null;
  }

  closeSelectedTabs() {
    this.closeTabs([...this.selectedTabIds].flatMap((id) => this.getTab(id) ?? []));
  }

  closeTabsLeftOf(tabId: string) {
    const position = this.visualPositionOf(tabId);
    if (position > 0) this.closeTabs(this.visualTabOrder.slice(0, position));
  }

  closeTabsRightOf(tabId: string) {
    const position = this.visualPositionOf(tabId);
    if (position >= 0) this.closeTabs(this.visualTabOrder.slice(position + 1));
  }

  /** Ends the selection too. A tab that has something to lose stays, and asks. */
  @action closeTabs(tabs: readonly OpenTab[]) {
    this.clearTabSelection();
    for (const { id } of this.activeLast(tabs)) this.closeTab(id);
  }

  /** By places in `tabs`. */
  @action reorderTabs(from: number, to: number) {
    this.tabs = moved(this.tabs, from, to);
  }

  /** By places in `visualTabOrder`. No tab crosses the border between the pins and the others. */
  reorderVisualTabs(from: number, to: number) {
    const [tab, target] = [this.visualTabOrder[from], this.visualTabOrder[to]];
    if (!tab || !target) return;
    const pinIndex = (open: OpenTab) =>
      this.pinnedItems.findIndex((pin) => this.findOpenTabForPin(pin) === open);
    if (this.isTabRepresentedByPin(tab) || this.isTabRepresentedByPin(target)) {
      this.reorderPins(pinIndex(tab), pinIndex(target));
    } else {
      this.reorderTabs(this.tabs.indexOf(tab), this.tabs.indexOf(target));
    }
  }

  /** Moves the selected tabs, as one block, past the tab at that place of `tabs`. */
  @action reorderSelectedTabs(targetIndex: number) {
    // A pinned tab stands with its pin, wherever it is in the list.
    const isSelected = (tab: OpenTab) =>
      this.selectedTabIds.has(tab.id) && !this.isTabRepresentedByPin(tab);
    const target = this.tabs[targetIndex];
    if (!this.hasMultiSelection || (target && isSelected(target))) return;
    const others = this.tabs.filter((tab) => !isSelected(tab));
    const movesRight = this.tabs.findIndex(isSelected) < targetIndex;
    const index = target ? others.indexOf(target) + Number(movesRight) : others.length;
    this.tabs = others.toSpliced(index, 0, ...this.tabs.filter(isSelected));
  }

  /** For tabs that all go: each of the others would else be woken as the successor of the active one. */
  protected activeLast(tabs: readonly OpenTab[]): OpenTab[] {
    const rank = (tab: OpenTab) => Number(tab === this.activeTab);
    return tabs.toSorted((a, b) => rank(a) - rank(b));
  }

  protected override remove(tab: OpenTab) {
    this.selectedTabIds.delete(tab.id);
    if (this.lastSelectedTabId === tab.id) this.lastSelectedTabId = null;
    super.remove(tab);
  }

  private visualPositionOf(tabId: string): number {
    return this.visualTabOrder.findIndex(({ id }) => id === tabId);
  }
}
