import { action } from "mobx";
import type { BrowserTabConfig, TabConfigOf } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { BrowserListType, OpenTab } from "../../workspace/tabs/open-tab.ts";
import type { BrowserDownloadsStore } from "../downloads/downloads-store.ts";
import { BrowserExtensionsLayer } from "../extensions/browser-extensions-layer.ts";
import { BrowserListTab } from "../tab/browser-list-tab.ts";
import { BrowserTab } from "../tab/browser-tab.ts";
import { WebPage } from "./web-page.ts";

/** The web pages of a window as its tabs know them, with or without an engine that shows them. */
export class WebPagesStore extends BrowserExtensionsLayer {
  constructor(
    runtime: AppRuntime,
    override readonly downloads: BrowserDownloadsStore,
  ) {
    super(runtime);
  }

  override close() {
    super.close();
    this.downloads.close();
  }

  @action override reset() {
    for (const browserTabId of [...this.viewTabs.keys()]) this.forget(browserTabId);
    this.downloads.forgetSecret();
  }

  override createTab(id: string, config: TabConfigOf<"browser" | BrowserListType>): OpenTab {
    if (config.type !== "browser") return new BrowserListTab(id, config.type) as OpenTab;
    return new BrowserTab(id, config, this.runtime, this);
  }

  /** Of a tab that has just been made, or of another that shows the same page already. */
  @action pageOf(browserTabId: string, config: Partial<BrowserTabConfig>): WebPage {
    const known = this.viewTabs.get(browserTabId);
    if (known) return known;
    const page = new WebPage(config);
    this.viewTabs.set(browserTabId, page);
    return page;
  }
}
