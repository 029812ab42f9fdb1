import { action, computed, observable } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { fetchCommandCode } from "../../../ground/page/fetch-code.ts";
import { catchFirstWords } from "../../../ground/page/first-words.ts";
import { leaveFocus } from "../../../ground/page/focus.ts";
import { takeFirstWords } from "../../../ground/page/take-first-words.ts";
import { LatePart } from "../../../ground/stores/late-part.ts";
import type { RuntimeModule } from "../../../ground/stores/runtime-module.ts";
import type { TabLifecycleManager } from "../lifecycle/tab-lifecycle-manager.ts";
import type { OpenTab } from "../open-tab.ts";
import { tabSnapshotKey } from "../tab-snapshot-key.ts";
import { type TabSnapshot, TabSnapshotCache } from "./tab-snapshot-cache.ts";

/** A conversation is not talked about, but in. */
export function canDiscussTab(tab: OpenTab | null | undefined): tab is OpenTab {
  return Boolean(tab && tab.type !== "new" && tab.type !== "thread");
}

/** What concerns the tabs of both panes: their pictures, and the switcher that cycles through them. */
export class TabsService implements RuntimeModule {
  readonly snapshots: TabSnapshotCache;
  @observable accessor switcherOpen = false;
  @observable accessor focusedSwitcherTabId: string | null = null;
  /** The tab that was active when the switcher opened. */
  switcherAnchorTabId: string | null = null;
  private readonly lifecyclePart = new LatePart(async () => {
    const { TabLifecycleManager } = await import("../lifecycle/tab-lifecycle-manager.ts");
    const lifecycle = new TabLifecycleManager(this.runtime);
    await lifecycle.followWebPages();
    return lifecycle;
  });

  constructor(protected readonly runtime: AppRuntime) {
    this.snapshots = new TabSnapshotCache(runtime);
  }

  init() {
    this.snapshots.init();
    this.lifecyclePart.openWhenIdle();
  }

  close() {
    this.closeSwitcher();
    this.lifecyclePart.close();
    this.snapshots.close();
  }

  /** Null until the start is over. */
  get lifecycle(): TabLifecycleManager | null {
    return this.lifecyclePart.current;
  }

  /** Absent where the platform takes no pictures. */
  takeScreenshot?(snapshotKey: string, coversSecrets?: boolean): Promise<TabSnapshot | null>;

  @computed get switcherTabs(): OpenTab[] {
    return this.runtime.panes.tabStores.flatMap((store) => store.visualTabOrder);
  }

  snapshotKeyForTab(tab: OpenTab): string {
    return tabSnapshotKey(tab).previewKey;
  }

  /** By the key of its picture, or its own id. */
  findTab(snapshotKey: string): OpenTab | undefined {
    return this.switcherTabs.find(
      (tab) => tab.id === snapshotKey || this.snapshotKeyForTab(tab) === snapshotKey,
    );
  }

  /** The user wants to see it, and to write on if it is a conversation. */
  @action activateTab(tabId: string) {
    const { panes } = this.runtime;
    const { activeTab: before } = panes.activePane;
    if (!panes.activateTabById(tabId)) return;
    panes.closeAppSurfaces();
    const { activeTab: tab } = panes.activePane;
    if (tab?.type === "thread") tab.content?.composer.input.requestFocusEnd();
    // A web page takes the keyboard only from where nobody writes.
    else if (tab?.type === "browser" && tab !== before) leaveFocus();
  }

  /** Begins a conversation whose first words name the tab. */
  async discussTabWithAi(tab: OpenTab): Promise<void> {
    const { id } = tab;
    if (!canDiscussTab(tab)) throw new Error(`Tab ${id} cannot be discussed`);
    // Whoever asks for it writes on at once.
    if (globalThis.document) catchFirstWords();
    const code = await fetchCommandCode(this.runtime, () => import("../discuss-tab.ts"));
    if (code) code.discussTab(this.runtime, tab);
    else takeFirstWords((words) => this.runtime.panes.chat.shownInput?.typeOn(words));
  }

  async discussActiveTabWithAi(): Promise<void> {
    const tab = this.runtime.panes.activePane.activeTab;
    if (canDiscussTab(tab)) await this.discussTabWithAi(tab);
  }

  @action openSwitcher(focusTabId?: string) {
    if (!this.switcherOpen) this.switcherAnchorTabId = this.sourceTabId;
    this.switcherOpen = true;
    if (focusTabId) this.focusedSwitcherTabId = focusTabId;
  }

  @action closeSwitcher() {
    this.switcherOpen = false;
    this.focusedSwitcherTabId = this.switcherAnchorTabId = null;
  }

  toggleSwitcher(focusTabId?: string) {
    if (this.switcherOpen) this.closeSwitcher();
    else this.openSwitcher(focusTabId);
  }

  @action setFocusedSwitcherTab(tabId: string | null) {
    this.focusedSwitcherTabId = tabId;
  }

  /** Counts from the active tab. Answers the tab that has the focus then. */
  setSwitcherFocusOffset(offset: number): string | null {
    return this.switcherOpen ? this.focusFrom(this.sourceTabId, offset) : null;
  }

  /** Opens the switcher, if need be. Answers the tab that has the focus then. */
  cycleSwitcherFocus(direction: "next" | "prev" = "next"): string | null {
    const focusedId = this.switcherOpen ? this.focusedSwitcherTabId : null;
    const currentId = focusedId ?? this.switcherAnchorTabId ?? this.sourceTabId;
    return this.focusFrom(currentId, direction === "next" ? 1 : -1);
  }

  @action commitSwitcherFocus() {
    if (!this.switcherOpen) return;
    if (this.focusedSwitcherTabId) this.activateTab(this.focusedSwitcherTabId);
    this.closeSwitcher();
  }

  cancelSwitcherFocus() {
    this.closeSwitcher();
  }

  private get sourceTabId(): string | null {
    return (this.runtime.panes.activePane.activeTab ?? this.switcherTabs[0])?.id ?? null;
  }

  private focusFrom(tabId: string | null, steps: number): string | null {
    const ids = this.switcherTabs.map(({ id }) => id);
    const id = ids.at((Math.max(0, ids.indexOf(tabId ?? "")) + steps) % ids.length);
    if (id) this.openSwitcher(id);
    return id ?? null;
  }
}
