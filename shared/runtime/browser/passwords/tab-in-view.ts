import type { AppRuntime } from "../../app-runtime.ts";
import type { BrowserTab } from "../tab/browser-tab.ts";

/** The tab of a page, when it shows. In place of the page there may be the reason why it does not open. */
export function tabInView(
  { panes }: Pick<AppRuntime, "panes">,
  browserTabId: string,
): BrowserTab | null {
  for (const { activeTab: tab } of panes.all) {
    const isOfPage = tab?.type === "browser" && tab.browserTabId === browserTabId;
    if (isOfPage && panes.isTabShown(tab.id)) return tab;
  }
  return null;
}
