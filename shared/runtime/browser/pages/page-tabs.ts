import { action } from "mobx";
import type { AttachedBrowserTab } from "../../../types/browser-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { PaneId } from "../../workspace/panes/open-defaults.ts";
import { unpackTab } from "../../workspace/windows/tab-luggage.ts";
import type { BrowserTab } from "../tab/browser-tab.ts";

/** The tabs that show the pages of this window, in whichever pane. Several may show the same one. */
export class PageTabs {
  constructor(private readonly runtime: AppRuntime) {}

  showing(browserTabId: string): BrowserTab[] {
    return this.panes.flatMap((pane) => tabsIn(pane, browserTabId));
  }

  paneOf(browserTabId: string | undefined): PaneId | undefined {
    return this.panes.find((pane) => tabsIn(pane, browserTabId).length > 0)?.id;
  }

  @action bringForward(browserTabId: string) {
    for (const pane of this.panes) {
      const shown = tabsIn(pane, browserTabId);
      for (const tab of shown) tab.setAddressBarFocused(false);
      const [first] = shown;
      if (!first) continue;
      if (!shown.some((tab) => tab === pane.activeTab)) pane.tabs.setActiveTab(first.id);
      this.runtime.panes.setActivePane(pane.id);
    }
  }

  close(browserTabId: string) {
    for (const pane of this.panes) {
      for (const { id } of tabsIn(pane, browserTabId)) pane.tabs.closeTab(id, { force: true });
    }
  }

  /** For a page that is about to end: the user can open its tabs again. */
  noteClosed(browserTabId: string) {
    for (const pane of this.panes) {
      for (const tab of tabsIn(pane, browserTabId)) {
        const index = pane.tabs.visualTabOrder.indexOf(tab);
        this.runtime.recentlyClosed.recordTabClose(tab.config, pane.id, index);
      }
    }
  }

  /** The page has ended, or goes on elsewhere. */
  takeOut(browserTabId: string) {
    for (const pane of this.panes) {
      for (const { id } of tabsIn(pane, browserTabId)) pane.tabs.detachTab(id);
    }
  }

  /** Shows a page that comes from another window. */
  add({ tabId, url, title, favicon, themeColor, incognito, ...attached }: AttachedBrowserTab) {
    const { crossUser, luggage, targetPaneId } = attached;
    const looks = { title, favicon: favicon ?? undefined, themeColor, incognito };
    const tab = this.runtime.panes.navigation.openResource({
      target: targetPaneId === "chat" ? "chat" : undefined,
      config: { type: "browser", browserTabId: tabId, url, ...looks },
    });
    if (luggage && !crossUser) unpackTab(this.runtime, tab, luggage);
  }

  private get panes() {
    return this.runtime.panes.all;
  }
}

type Pane = AppRuntime["panes"]["all"][number];

function tabsIn({ tabs }: Pane, browserTabId: string | undefined): BrowserTab[] {
  return tabs.tabsOfType("browser").filter((tab) => tab.browserTabId === browserTabId);
}
