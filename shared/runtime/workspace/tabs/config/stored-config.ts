import type { BrowserTabConfig, TabConfig } from "../../../../types/tab-config.ts";
import type { OpenTab } from "../open-tab.ts";

/** Incognito pages are forgotten when they close, and an extension's pages belong to its run. */
export function isStoredTab({ config }: OpenTab): boolean {
  return !isIncognitoPage(config) && !isExtensionPage(config);
}

export const isIncognitoPage = (config: TabConfig): boolean =>
  config.type === "browser" && config.incognito === true;

export const isExtensionPage = (config: TabConfig): config is BrowserTabConfig =>
  config.type === "browser" && (config.url ?? "").startsWith("chrome-extension://");
