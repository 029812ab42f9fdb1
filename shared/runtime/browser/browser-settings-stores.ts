import type { TabConfig } from "../../types/tab-config.ts";
import type { AppRuntime } from "../app-runtime.ts";

export interface VisitedPage {
  id: string;
  url: string;
  title: string | null;
}

/** What the settings of the embedded browser read and change. A runtime that offers such a browser has all of it. */
export interface BrowserSettingsStores extends Pick<AppRuntime, "copyToClipboard"> {
  toast: Pick<AppRuntime["toast"], "success">;
  panes: { navigation: { openResource(request: { config: TabConfig }): unknown } };
  defaultBrowser: Pick<
    AppRuntime["defaultBrowser"],
    "isAvailable" | "isDefault" | "openSystemSettings" | "requestDefault" | "requested"
  >;
  browser: {
    openUrl(page: { url: string; title?: string }): Promise<unknown>;
    adblock: { enabled: boolean; toggle(): void };
  };
  browserHistory: {
    /** The newest first, and ten at most. */
    recentUrls: readonly VisitedPage[];
    totalUrlCount: number;
    deleteUrl(id: string): Promise<void>;
    /** Without bounds all history of the space goes. */
    clearHistory(from?: number, to?: number): Promise<void>;
  };
  browserImport: { open(): void };
  passwordFill: { enabled: boolean; toggleEnabled(): void };
}
