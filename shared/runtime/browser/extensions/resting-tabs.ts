/*
 * Follows the open space's ordinary browser tabs and sends the shell those without a live view,
 * once at the start and again when the list changes in content. A pass that yields null sends
 * nothing, so a switch of space is reported only after the panes have caught up.
 */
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
  const tell = async ({ spaceId, tabs }: { spaceId: string | null; tabs: RestingTab[] }) => {
    const partition = spaceId && (await browser.profilePartitionForSpace(spaceId));
    // With no space open, the lookup is skipped and the partition goes out as an empty string.
    bridge.setRestingTabs({ partition: partition ?? "", tabs });
  };
  // restingTabs builds new objects on each run, so comparing by identity would report an unchanged
  // list again.
  return reaction(
    () => restingTabs(runtime, browser),
    (resting) => resting && void tell(resting).catch(() => {}),
    { equals: compareStructural, fireImmediately: true },
  );
}

/** Null while the panes still hold the tabs of the space before. */
function restingTabs({ panes, space }: AppRuntime, browser: BrowserStore) {
  if (panes.openScope !== panes.scopeKey) return null;
  const tabs = panes.all.flatMap((pane) => pane.tabs.tabsOfType("browser"));
  const resting = tabs
    .filter(({ browserTabId, incognito }) => !incognito && !browser.hasLiveView(browserTabId))
    .map(({ browserTabId, title, url, favicon }) => ({ browserTabId, title, url, favicon }));
  return { spaceId: space.currentSpaceId, tabs: resting };
}
