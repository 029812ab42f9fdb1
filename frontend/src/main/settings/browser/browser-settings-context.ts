import { createContext, useContext } from "react";
import type { BrowserSettingsStores } from "#shared/runtime/browser/browser-settings-stores.ts";
import type { BrowserHistoryStore } from "#shared/runtime/browser/history/browser-history-store.ts";
import { runtime } from "../../../runtime.ts";

/** Only a window with web pages has these settings, and it has the whole history. */
const stores = runtime as typeof runtime & { browserHistory: BrowserHistoryStore };

/** The gallery puts samples in the place of the runtime's own stores. */
export const BrowserSettingsContext = createContext<BrowserSettingsStores>(stores);

export function useBrowserSettings(): BrowserSettingsStores {
  return useContext(BrowserSettingsContext);
}
