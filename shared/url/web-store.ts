import { originOf } from "./web-search.ts";

/** The extension that a page of the Chrome Web Store is about. */
export function webStoreExtensionId(url: string): string | null {
  const path = URL.parse(url)?.pathname ?? "";
  return /\/detail\/[^/]+\/([a-z]{32})(?![^/])/.exec(path)?.[1] ?? null;
}

export function isWebStoreUrl(url: string, apiBaseUrl: string): boolean {
  return URL.parse(url)?.host === webStoreHost(apiBaseUrl);
}

/** With its port, if it has one of its own. */
export function webStoreHost(apiBaseUrl: string): string {
  return new URL(originOf(import.meta.env.WEB_STORE_ORIGIN, apiBaseUrl)).host;
}

/** For a page of the store, whose button waits since it was pressed. */
export const resetStoreButtonScript = "globalThis.__tovaneResetExtensionInstallButton?.()";
