import type { BrowserTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";

/** Opens a page in a tab behind the current one. It loads once it is looked at. */
export function openForLater(
  { browser, panes }: AppRuntime,
  page: Pick<BrowserTabConfig, "url" | "title" | "favicon" | "incognito">,
) {
  const tab = panes.navigation.openResource({
    activate: false,
    config: { ...page, type: "browser" },
  });
  const { tabs } = panes.work;
  const isShown = tabs.activeTab === tab || browser.hasLiveView(tab.browserTabId);
  if (!isShown) tabs.dormantTabIds.add(tab.id);
}
