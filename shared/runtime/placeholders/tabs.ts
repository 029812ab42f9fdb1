/*
 * Lists and activates tabs through the panes and keeps none itself. No snapshots are held:
 * refreshing answers an empty list, and evicting or setting the active key does nothing.
 */
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import type { OpenTab } from "../tabs/open-tab.ts";

export interface TabCapture {
  /** A data address, or a file of this device. */
  uri: string;
  width: number;
  height: number;
}

export class TabsServicePlaceholder extends EmptyModule {
  /** Only the desktop program will have these two. */
  readonly takeScreenshot?: (key: string) => Promise<TabCapture | null>;
  /**
   * Undefined here, so callers need a check before they mark a tab busy.
   */
  readonly lifecycle?: {
    markAiBusy(tabId: string): void;
    clearAiBusy(tabId: string): void;
    associateTabWithThread(tabId: string, threadId: string): void;
  };
  readonly snapshots = {
    refreshVisible: async (): Promise<string[]> => [],
    evict(_key: string) {},
    setActive(_key: string | null, _force?: boolean) {},
  };

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get switcherTabs(): OpenTab[] {
    return this.runtime.panes.tabStores.flatMap((store) => store.visualTabOrder);
  }

  snapshotKeyForTab(tab: OpenTab): string {
    // A browser tab whose `browserTabId` is `b1` gives `b1`. Other types, and browser tabs with an
    // empty or missing `browserTabId`, give their own `id`.
    return (tab.type === "browser" && tab.browserTabId) || tab.id;
  }

  activateTab(tabId: string) {
    this.runtime.panes.activateTabById(tabId);
  }
}
