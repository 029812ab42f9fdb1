import type { OpenTab } from "../open-tab.ts";

/** Incognito pages are forgotten when they close, and an extension's pages belong to its run. */
export function isStoredTab({ config }: OpenTab): boolean {
  if (config.type !== "browser") return true;
  return !config.incognito && !config.url?.startsWith("chrome-extension://");
}
