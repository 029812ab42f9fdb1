import { toError } from "../../../to-error.ts";
import type { BrowserTabConfig } from "../../../types/tab-config.ts";
import { upgradeToHttps } from "../../../url/upgrade-to-https.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { BrowserTabStore } from "./open-tab.ts";

const blankPage = "about:blank";

/** Every browser tab has a record's id and an address. */
export function completeBrowserConfig(config: BrowserTabConfig): BrowserTabConfig {
  return {
    ...config,
    url: upgradeToHttps(config.url ?? "") || blankPage,
    browserTabId: config.browserTabId || crypto.randomUUID(),
  };
}

/** A view may be older than its tab: it has come from another window, or ran in the background. */
export function adoptBrowserView(tab: BrowserTabStore, { browser }: AppRuntime): BrowserTabStore {
  const view = browser.viewTabs.get(tab.browserTabId ?? "");
  if (view) tab.syncNavigationState(view);
  return tab;
}

export function navigateBrowserTab(tab: BrowserTabStore, config: BrowserTabConfig) {
  const url = upgradeToHttps(config.url ?? "");
  if (!url || url === tab.url) return;
  tab.setUrl(url);
  tab.beginPlatformNavigation(url);
}

/** Has the browser make the view and the row of a tab that came without them. Never rejects. */
export async function createBrowserRecord(
  tab: BrowserTabStore,
  runtime: AppRuntime,
): Promise<void> {
  const { browser, debug } = runtime;
  const { browserTabId = "", url = blankPage, title, incognito } = tab.config;
  if (url !== blankPage) tab.beginPlatformNavigation(url);
  browser.updateViewTab(browserTabId, { url, title, incognito, isLoading: true });
  try {
    await browser.createBrowserTabInCurrentSpace({ browserTabId, url, title, incognito });
  } catch (reason) {
    const error = toError(reason).message;
    debug.recordTransition("browser-create-failed", { browserTabId, tabId: tab.id, url, error });
  }
}

export function closeBrowserRecord({ browserTabId }: BrowserTabStore, { browser }: AppRuntime) {
  if (browserTabId) browser.closeBrowserTab(browserTabId, { closeViewers: false }).catch(() => {});
}
