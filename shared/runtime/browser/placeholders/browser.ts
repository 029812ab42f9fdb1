/*
 * Takes the calls meant for a browser without opening or changing a page. Only `openUrl` tells the
 * user so, through the shared toast; the other methods return quietly. The map of pages stays
 * empty, so a lookup by id finds nothing.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";
import type { OpenOptions } from "../../workspace/panes/open-defaults.ts";
import type { BrowserTabStore } from "../../workspace/tabs/open-tab.ts";
import { sayNotThereYet } from "./not-there-yet.ts";

interface Page {
  url: string;
  title?: string;
  browserTabId?: string;
  computerId?: string;
  incognito?: boolean;
}

export class BrowserPlaceholder extends EmptyModule {
  readonly viewTabs: ReadonlyMap<string, Partial<Page> & { memoryKB?: number }> = new Map();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** Answers the id of the page that it has opened. */
  async openUrl(_request: Page & { openIntent?: OpenOptions }): Promise<string | null> {
    // The null stands where the id of an opened page would be, so a caller must be ready to get
    // none.
    sayNotThereYet(this.runtime);
    return null;
  }

  updateViewTab(_browserTabId: string, _fields: Page & { isLoading: boolean }) {}

  async createBrowserTabInCurrentSpace(_page: Page): Promise<void> {}

  /** Answers what takes the element back. */
  registerTabContentElement(_tabId: string, _getElement: () => unknown): () => void {
    // Nothing was registered, so there is nothing to take back, but callers can still call the
    // result as a cleanup.
    return () => {};
  }

  markTypedNavigation(_browserTabId: string) {}

  navigateView(_browserTabId: string, _url: string) {}

  reload(_browserTabId: string) {}

  activateBrowserTab(_tab: BrowserTabStore) {}

  async closeBrowserTab(_browserTabId: string, _options?: { closeViewers: boolean }) {}
}
