import type { TabConfig, TabType } from "../../types/tab-config.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { HistoryAction } from "./history/browser-history-store.ts";
import type { HistoryRange } from "./history/history-ranges.ts";

export interface VisitedPage {
  id: string;
  url: string;
  title: string | null;
}

/** What the settings of the embedded browser read and change. */
export interface BrowserSettingsStores {
  panes: { navigation: { openResource(request: { config: TabConfig }): unknown } };
  defaultBrowser: Pick<
    AppRuntime["defaultBrowser"],
    "isAvailable" | "isDefault" | "requestDefault"
  >;
  browser: { adblock: { enabled: boolean; toggle(): void } | null };
  browserHistory: {
    /** The newest first, and ten at most. */
    recentUrls: readonly VisitedPage[];
    totalUrlCount: number;
    handleRowAction(action: HistoryAction, page: VisitedPage): Promise<void>;
    handleClearHistory(range: HistoryRange): Promise<void>;
  };
  browserImport: { open(): void };
  passwordFill: { enabled: boolean; toggleEnabled(): void };
  canOpenTab(type: TabType): boolean;
}
