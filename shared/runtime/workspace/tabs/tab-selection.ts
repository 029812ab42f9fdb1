import { action, computed, observable } from "mobx";
import { narrowed } from "../../ground/stores/narrowed.ts";
import type { OpenTab } from "./open-tab.ts";

interface SelectableTabs {
  readonly tabs: readonly OpenTab[];
  /** As the strip draws them. */
  readonly visualTabOrder: readonly OpenTab[];
  readonly activeTabId: string | null;
}

/** The tabs of a strip that the user has taken at once, to move or to close them. */
export class TabSelection {
  /** In the order in which they were selected. */
  readonly tabIds = observable.set<string>();
  /** Where a range starts; null for the active tab. */
  lastTabId: string | null = null;

  constructor(private readonly strip: SelectableTabs) {}

  @computed get isMultiple(): boolean {
    return this.tabIds.size > 1;
  }

  /** Wakes an observer only when the answer changes. */
  has(tabId: string): boolean {
    return narrowed(() => this.tabIds.has(tabId));
  }

  /** The tabs that move when this one is dragged. */
  groupOf(tabId: string): OpenTab[] {
    const isGroup = this.isMultiple && this.tabIds.has(tabId);
    return this.strip.tabs.filter(({ id }) => (isGroup ? this.tabIds.has(id) : id === tabId));
  }

  @action toggle(tabId: string) {
    if (!this.tabIds.delete(tabId)) this.tabIds.add(tabId);
    this.lastTabId = tabId;
  }

  @action selectRange(tabId: string) {
    this.tabIds.clear();
    this.addRange(tabId);
  }

  @action addRange(tabId: string) {
    const ids = this.strip.visualTabOrder.map(({ id }) => id);
    const ends = [this.lastTabId ?? this.strip.activeTabId ?? "", tabId];
    const [first = -1, last = -1] = ends.map((id) => ids.indexOf(id)).sort((a, b) => a - b);
    for (const id of first < 0 ? [tabId] : ids.slice(first, last + 1)) this.tabIds.add(id);
    this.lastTabId = tabId;
  }

  /** For a tab that has closed. */
  @action drop(tabId: string) {
    this.tabIds.delete(tabId);
    if (this.lastTabId === tabId) this.lastTabId = null;
  }

  /** The next range starts at the active tab. */
  @action clear() {
    this.tabIds.clear();
    this.lastTabId = null;
  }
}
