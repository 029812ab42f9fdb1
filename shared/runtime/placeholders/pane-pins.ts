/*
 * Offers an empty list of pinned items for whichever scope is chosen, as `switchToScope` ignores
 * its argument and loads nothing.
 */
import type { TabConfig } from "../../types/tab-config.ts";
import { EmptyModule } from "../runtime-module.ts";

export interface PinnedItem {
  id: string;
  config: TabConfig;
  title: string;
  tabId?: string;
}

export class PanePinsPlaceholder extends EmptyModule {
  readonly pinnedItems: readonly PinnedItem[] = [];

  switchToScope(_scope: string | null) {}
}
