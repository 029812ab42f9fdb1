import { chromeTabIdFor } from "#shared/types/chrome-tab-id.ts";
import type { RestingTab } from "#shared/types/extensions.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** The tabs of windows whose pages are yet to open. No page of them is known here, but extensions list them too. */
export class RestingTabs {
  private readonly byWindow = new WeakMap<ShellWindow, RestingTab[]>();

  constructor(private readonly shell: Shell) {}

  set(shellWindow: ShellWindow, tabs: RestingTab[]) {
    const former = this.byWindow.get(shellWindow) ?? [];
    this.byWindow.set(shellWindow, tabs);
    const partition = this.shell.extensions.partitionOf(shellWindow);
    if (!partition) return;
    for (const { browserTabId } of former) {
      if (this.shell.browser.placements.find(browserTabId)) continue;
      if (this.windowOf(partition, browserTabId)) continue;
      const details = { windowId: 1, isWindowClosing: false };
      const event = { name: "tabs.onRemoved", values: [chromeTabIdFor(browserTabId), details] };
      this.shell.browser.engine.extensions.broadcastChromeEvent(partition, event);
    }
  }

  /** Of the windows that show the partition. */
  in(partition: string): RestingTab[] {
    return this.windowsOf(partition).flatMap((window) => this.byWindow.get(window) ?? []);
  }

  windowOf(partition: string, browserTabId: string): ShellWindow | undefined {
    return this.windowsOf(partition).find((window) =>
      this.byWindow.get(window)?.some((tab) => tab.browserTabId === browserTabId),
    );
  }

  private windowsOf(partition: string): ShellWindow[] {
    const { extensions, registry } = this.shell;
    return registry.getAll().filter((window) => extensions.partitionOf(window) === partition);
  }
}
