import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import type { OpenTab } from "../tabs/open-tab.ts";

export class TabsServicePlaceholder extends EmptyModule {
  readonly snapshots = {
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
    return (tab.type === "browser" && tab.browserTabId) || tab.id;
  }

  activateTab(tabId: string) {
    this.runtime.panes.activateTabById(tabId);
  }
}
