import type { BrowserTabConfig, TabConfig } from "../../../../types/tab-config.ts";

/** One that is forgotten when it closes. */
export const isIncognitoPage = (config: { type: string; incognito?: boolean }): boolean =>
  config.type === "browser" && config.incognito === true;

/** One that belongs to the extension's run. */
export const isExtensionPage = (config: TabConfig): config is BrowserTabConfig =>
  config.type === "browser" && (config.url ?? "").startsWith("chrome-extension://");
