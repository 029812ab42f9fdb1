import { compareStructural, reaction } from "mobx";
import type { ExtensionsBridge } from "../../../types/extension-bridge.ts";
import type { RestingTab } from "../../../types/extensions.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { BrowserStore } from "../pages/browser-store.ts";

/** Tells the shell of this window's tabs whose pages are yet to open. */
export function tellRestingTabs(
  runtime: AppRuntime,
  browser: BrowserStore,
  bridge: Pick<ExtensionsBridge, "setRestingTabs">,
): Disposer {
  return reaction(
    () => restingTabs(runtime, browser),
    (tabs) => bridge.setRestingTabs(tabs),
    { equals: compareStructural, fireImmediately: true },
  );
}

function restingTabs({ panes }: AppRuntime, browser: BrowserStore): RestingTab[] {
  const tabs = panes.all.flatMap((pane) => pane.tabs.tabsOfType("browser"));
  return tabs
    .filter(({ browserTabId, incognito }) => !incognito && !browser.hasLiveView(browserTabId))
    .map(({ browserTabId, title, url, favicon }) => ({ browserTabId, title, url, favicon }));
}
