import type { AttachedTab, DraggedTab } from "#shared/types/tab-drag.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const defaultTitle = "Tab";

/** With what its web page has last shown, if that is open. A page of another window is not the strip's to give away. */
export function describeTab(
  { browser }: Shell,
  source: ShellWindow,
  tab: DraggedTab,
): AttachedTab & { title: string } {
  const { tovaneTabId, tabConfig, browserTabId, previewTitle } = tab;
  const ownTitle = "title" in tabConfig ? tabConfig.title : undefined;
  const title = previewTitle || ownTitle || defaultTitle;
  if (!browserTabId || tabConfig.type !== "browser")
    return { tovaneTabId, config: tabConfig, title };

  const placement = browser.placements.find(browserTabId);
  if (placement ? placement.shellWindow !== source : !tabConfig.url)
    throw new Error("browser view not found");
  const status = browser.getTabStatus(browserTabId);
  const liveTitle = status?.title || title;
  const config = {
    ...tabConfig,
    browserTabId,
    url: status?.url || tabConfig.url,
    title: liveTitle,
  };
  const { favicon, themeColor, topEdgeUniform = true } = placement?.looks ?? {};
  return {
    tovaneTabId,
    config,
    browserTabId,
    title: liveTitle,
    ...(favicon && { favicon }),
    ...(themeColor && { themeColor }),
    topEdgeUniform,
  };
}
