import type { TabConfig } from "../../../types/tab-config.ts";
import { storedFileConfig } from "../file-tabs.ts";
import type { OpenTab } from "../open-tab.ts";

/** The form in which a tab is kept anywhere: in storage, a history, a snapshot, among the closed ones. */
export function storedTabConfig(tab: OpenTab): TabConfig {
  return tab.type === "file" ? storedFileConfig(tab) : tab.config;
}

/** Incognito pages are forgotten when they close, and an extension's pages belong to its run. */
export function isStoredTab({ config }: OpenTab): boolean {
  if (config.type !== "browser") return true;
  return !config.incognito && !config.url?.startsWith("chrome-extension://");
}
