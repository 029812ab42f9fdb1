/*
 * Keeps by window the last list it was told, with the partition of that list, and answers look-ups
 * by going through the windows of the registry. A new list replaces the old one, and extensions
 * then hear of the tabs that are gone. Windows are weak keys, so these lists keep none of them in
 * memory.
 */
import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import type { RestingTab, RestingTabs as ToldTabs } from "#shared/types/extensions.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** The tabs of windows whose pages are yet to open. No page of them is known here, but extensions list them too. */
export class RestingTabs {
  private readonly byWindow = new WeakMap<ShellWindow, ToldTabs>();

  constructor(private readonly shell: Shell) {}

  set(shellWindow: ShellWindow, told: ToldTabs) {
    const { partition, tabs } = this.byWindow.get(shellWindow) ?? { partition: "", tabs: [] };
    // Stored before the loop, so that `windowOf` sees the new list. With tabs a and b before and b
    // and c now, only a can be told as removed, and not if it has a placement or rests in another
    // window.
    this.byWindow.set(shellWindow, told);
    for (const { browserTabId } of tabs) {
      if (this.shell.browser.placements.find(browserTabId)) continue;
      if (this.windowOf(partition, browserTabId)) continue;
      const details = { windowId: 1, isWindowClosing: false };
      const event = { name: "tabs.onRemoved", values: [chromeTabIdFor(browserTabId), details] };
      this.shell.browser.engine.extensions.broadcastChromeEvent(partition, event);
    }
  }

  /** Of all windows. */
  in(partition: string): RestingTab[] {
    return this.windows.flatMap((window) => this.tabsOf(window, partition));
  }

  windowOf(partition: string, browserTabId: string): ShellWindow | undefined {
    return this.windows.find((window) =>
      this.tabsOf(window, partition).some((tab) => tab.browserTabId === browserTabId),
    );
  }

  private get windows(): ShellWindow[] {
    return this.shell.registry.getAll();
  }

  private tabsOf(window: ShellWindow, partition: string): RestingTab[] {
    const told = this.byWindow.get(window);
    return told?.partition === partition ? told.tabs : [];
  }
}
