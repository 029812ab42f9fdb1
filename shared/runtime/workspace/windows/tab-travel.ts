import { action } from "mobx";
import type { AttachedTab, DraggedTab, TabAttachPayload } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { parseStoredTabConfig } from "../tabs/config/tab-config-schemas.ts";
import type { OpenTab } from "../tabs/open-tab.ts";
import type { TabsStore } from "../tabs/tabs-store.ts";
import { unpackTab } from "./tab-luggage.ts";

/** Lets tabs go that are dragged out of the window, and takes in those that come from there or from another. */
export class TabTravel {
  /** How the strip stood when its tabs left. */
  private before: { activeTabId: string | null; selectedTabIds: string[] } | null = null;

  constructor(private readonly runtime: AppRuntime) {}

  @action depart(tabs: readonly Pick<DraggedTab, "tovaneTabId">[]) {
    const { activeTabId, selectedTabIds } = this.list;
    this.before = { activeTabId, selectedTabIds: [...selectedTabIds] };
    this.runtime.panes.beginTearOff();
    this.list.sendAway(tabs.map(({ tovaneTabId }) => tovaneTabId));
  }

  /** In the gap that the strip has made for them, or at their old places. */
  @action arrive(payload: TabAttachPayload) {
    const { list } = this;
    const { crossUser, restoreInsertIndices, tabs, targetPaneId } = payload;
    // Whatever has shown the same here before stays where it is. The shell may also offer a tab twice.
    const known = new Set(list.tabs);
    const next = list.tabs[list.consumePendingInsertIndex() ?? list.tabCount];
    for (const [position, arriving] of tabs.entries()) {
      // A tab that only comes back does not take the place of what the user sees.
      const activate = targetPaneId !== null && position === tabs.length - 1;
      const page = crossUser ? withoutPage(arriving) : arriving;
      const tab = this.takeIn(page, { targetPaneId, activate });
      if (known.has(tab) || !list.tabs.includes(tab)) continue;
      // It has opened at the end.
      const place = next ? list.tabs.indexOf(next) : list.tabCount - 1;
      list.places.place(tab, restoreInsertIndices?.[position] ?? place);
    }
    if (restoreInsertIndices) this.restoreView();
  }

  /** Whoever has not come back by now has arrived elsewhere. */
  @action end() {
    this.before = null;
    this.list.forgetAwayTabs();
    this.runtime.panes.endTearOff();
  }

  /** Only the work area has a strip. */
  private get list(): TabsStore {
    return this.runtime.panes.work.tabs;
  }

  private takeIn(
    { config: stored, tovaneTabId, luggage }: AttachedTab,
    { targetPaneId, activate }: { targetPaneId: string | null; activate: boolean },
  ): OpenTab {
    const { list } = this;
    const { panes } = this.runtime;
    const own = list.awayTabs.find(({ id }) => id === tovaneTabId);
    if (own) {
      list.tabIdsToSkipEntryAnimation.add(own.id);
      list.bringBack(own);
      if (activate) panes.activateTabById(own.id);
      return own;
    }
    const config = parseStoredTabConfig(stored);
    const pane = targetPaneId === "chat" ? panes.chat : panes.work;
    const target = pane.accepts(config) ? pane.id : undefined;
    const request = { config, target, activate, animate: false, keepPreview: true };
    const tab = panes.navigation.openResource(request);
    list.tabIdsToSkipEntryAnimation.add(tab.id);
    if (luggage) unpackTab(this.runtime, tab, luggage);
    // It had loaded nothing yet.
    if (luggage?.isDormant && tab !== list.activeTab) list.dormantTabIds.add(tab.id);
    return tab;
  }

  private restoreView() {
    const { before, list } = this;
    if (!before) return;
    if (before.activeTabId) list.setActiveTab(before.activeTabId);
    for (const id of before.selectedTabIds) list.selectedTabIds.add(id);
  }
}

/** Another user's page is no longer there, and would not be theirs. */
function withoutPage({ config, luggage }: AttachedTab): AttachedTab {
  if (config.type !== "browser") return { config, luggage };
  return { config: { ...config, browserTabId: undefined, history: undefined }, luggage };
}
