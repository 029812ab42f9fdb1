/*
 * Goes back to a recent item: threads and tabs through the pane navigation, sites through the
 * built-in browser where the runtime has one.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import type { RecentItem } from "./recent-item.ts";

export function openRecent(runtime: AppRuntime, item: RecentItem): unknown {
  const { navigation } = runtime.panes;
  const { kind, id, config } = item;
  if (kind === "thread") return navigation.openResource({ config: { type: kind, threadId: id } });
  // A tab item without a config opens nothing.
  if (kind === "tab") return config && navigation.openResource({ config });
  return runtime.canBrowse ? openSite(runtime, item) : navigation.smartOpenUrl(id);
}

/** A page that is shown goes there itself. */
function openSite({ browser, panes }: AppRuntime, { id: url, title }: RecentItem): unknown {
  const tab = panes.activePane.activeTab;
  const browserTabId = tab?.type === "browser" ? tab.browserTabId : undefined;
  if (!browserTabId) {
    return browser.openUrl({ url, title: tab?.type === "new" ? title : undefined, openIntent: {} });
  }
  // A browser tab with no entry in viewTabs is opened under its own id; one that has an entry is
  // sent to the address directly.
  if (!browser.viewTabs.has(browserTabId)) {
    return browser.openUrl({ browserTabId, url, title, openIntent: {} });
  }
  return browser.visit(browserTabId, url);
}
