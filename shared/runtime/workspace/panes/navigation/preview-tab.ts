import { mediaKindFromPath } from "../../../../types/file-types.ts";
import type { TabConfig } from "../../../../types/tab-config.ts";
import type { OpenTab } from "../../tabs/open-tab.ts";
import type { TabsStore } from "../../tabs/tabs-store.ts";
import type { PaneId } from "../open-defaults.ts";

/**
 * Opens what no tab of the list shows yet. A file or an app is only a preview: the next one takes its place, unless it
 * has been pinned, edited, played or used, or is the app that this belongs to.
 */
export function reuseTabInPane(
  paneId: PaneId,
  list: TabsStore,
  config: TabConfig,
  previews: Map<PaneId, string>,
): OpenTab {
  if (config.type !== "file" && config.type !== "app") return list.openTab(config);
  const preview = list.getTab(previews.get(paneId));
  const isPinned = preview !== undefined && list.isTabPinned(preview.id);
  // It may sound on. Two at once would be too much.
  const isPlayed =
    preview?.type === "file" &&
    preview.content.hasPlayed &&
    !(config.type === "file" && isPlayable(config.filePath));
  const isEdited =
    (preview?.type === "file" && preview.content.isWorkedOn) ||
    (preview?.type === "app" && preview.isUsed);
  // The app runs on, with what was typed there, when one of its files opens out of it.
  const isWhole =
    preview?.type === "app" && config.type === "file" && config.containerId === preview.appId;
  const isKept = isPinned || isEdited || isPlayed || isWhole;
  const tab = preview && !isKept ? replace(list, preview, config) : list.openTab(config);
  if (!list.isTabPinned(tab.id)) previews.set(paneId, tab.id);
  return tab;
}

function isPlayable(path: string): boolean {
  return /^(audio|video)$/.test(mediaKindFromPath(path) ?? "");
}

function replace(list: TabsStore, preview: OpenTab, config: TabConfig): OpenTab {
  const tab = list.openTab(config, list.tabs.indexOf(preview));
  if (tab === preview) return tab;
  // Also in the background, what takes the place of the active tab is the active one.
  if (list.activeTab === preview) list.select(tab);
  list.detachTab(preview.id);
  return tab;
}
