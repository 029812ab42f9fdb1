import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { fileTabStateFromLocation } from "../../files/places/file-location.ts";
import { isSameFile, tabConfigsEqual } from "./config/tab-identity.ts";
import { refreshFileTab, updateFileTab } from "./file-tabs.ts";
import type { OpenTab } from "./open-tab.ts";

/** Whether a list answers a request with this tab, and makes no new one. */
export function canReuseTab(tab: OpenTab, config: TabConfig): boolean {
  if (tab.type === "file" && config.type === "file") {
    return isSameFile(tab.content.target, fileTabStateFromLocation(config));
  }
  if (tab.type === "app-logs" && config.type === "app-logs" && config.deployJobId) {
    return tab.config.appId === config.appId && tab.config.deployJobId === config.deployJobId;
  }
  if (tab.type === "desktop" && config.type === "desktop" && !config.sessionId) {
    // A second click must not make a second session while the first is on its way.
    const isStarting = tab.status === "creating" || tab.status === "connecting";
    return isStarting && !config.url && tab.config.computerId === config.computerId;
  }
  return tabConfigsEqual(tab.config, config);
}

/** Has a tab take what is new in a request that it answers. */
export function updateReusedTab(tab: OpenTab, config: TabConfig, runtime: AppRuntime) {
  if (tab.type === "thread" && config.type === "thread") {
    if (config.scrollToMessageId) tab.scrollTo(config);
  } else if (tab.type === "browser" && config.type === "browser") {
    tab.setUrl(config.url ?? "");
  } else if (tab.type === "file" && config.type === "file") {
    updateFileTab(tab, fileTabStateFromLocation(config));
    refreshFileTab(tab, runtime);
  } else if (tab.type === "app" && config.type === "app") {
    tab.setApp(config.appId, config.appName, config.iconUrl);
    if (config.viewMode) tab.setViewMode(config.viewMode);
  } else if (tab.type === "desktop" && config.type === "desktop") {
    if (config.sessionId) tab.resetForOpen(config);
  }
}

/** Whether closing the tab would lose something, so that it asks first. */
export function needsCloseConfirm(tab: OpenTab): boolean {
  if (tab.type === "terminal") return tab.status === "active";
  if (tab.type === "desktop") return Boolean(tab.sessionId) && tab.status !== "failed";
  if (tab.type === "agent") return tab.isDirty;
  if (tab.type === "vault") return tab.vault?.isEditing ?? false;
  return tab.type === "file" && tab.content.isDirty;
}
