import type { TabConfig } from "../../../../types/tab-config.ts";
import type { OpenTab } from "../../tabs/open-tab.ts";
import type { TabsStore } from "../../tabs/tabs-store.ts";
import type { PaneId } from "../open-defaults.ts";

/**
 * Opens what no tab of the list shows yet. A file or an app is only a preview: the next thing that
 * opens takes its place, unless it has been pinned, edited or used, or is the app that this belongs to.
 */
export function reuseTabInPane(
  paneId: PaneId,
  list: TabsStore,
  config: TabConfig,
  previews: Map<PaneId, string>,
): OpenTab {
  const preview = list.getTab(previews.get(paneId));
  const isPinned = preview !== undefined && list.isTabPinned(preview.id);
  const isEdited =
    (preview?.type === "file" && preview.content.isDirty) ||
    (preview?.type === "app" && preview.isUsed);
  const isKept =
    isPinned || isEdited || (preview?.type === "app" && isPartOf(preview.appId, config));
  if (isPinned) previews.delete(paneId);
  const tab = preview && !isKept ? replace(list, preview, config) : list.openTab(config);
  const canPreview = tab.type === "file" || tab.type === "app";
  if (canPreview && !list.isTabPinned(tab.id)) previews.set(paneId, tab.id);
  return tab;
}

/** A log or a file of an app, which opens out of that. The app runs on, with what was typed there. */
function isPartOf(appId: string | undefined, config: TabConfig): boolean {
  if (config.type === "app-logs") return config.appId === appId;
  return config.type === "file" && config.containerId === appId;
}

function replace(list: TabsStore, preview: OpenTab, config: TabConfig): OpenTab {
  const tab = list.openTab(config, list.tabs.indexOf(preview));
  if (tab === preview) return tab;
  // Also in the background, what takes the place of the active tab is the active one.
  if (list.activeTab === preview) list.select(tab);
  list.detachTab(preview.id);
  return tab;
}
