import type { TabType } from "../../../types/tab-config.ts";
import type { OpenTab } from "./open-tab.ts";

/** `previewKey` names a tab's picture: a page's outlasts its tab, and goes with it to other windows. */
export function tabSnapshotKey(tab: OpenTab) {
  const browserTabId = (tab.type === "browser" && tab.browserTabId) || null;
  return { tabId: tab.id, previewKey: browserTabId ?? tab.id, browserTabId, type: tab.type };
}

/** Whether tabs of this type show in a native view. */
export function isWebContentTabType(type: TabType | undefined): boolean {
  return type === "app" || type === "browser";
}
