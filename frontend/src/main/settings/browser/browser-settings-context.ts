import { createContext, useContext } from "react";
import type { BrowserSettingsStores } from "#shared/runtime/browser/browser-settings-stores.ts";

/** No page offers an embedded browser so far. The page that does hands its runtime in here. */
export const BrowserSettingsContext = createContext<BrowserSettingsStores | null>(null);

export function useBrowserSettings(): BrowserSettingsStores {
  const stores = useContext(BrowserSettingsContext);
  if (!stores) throw new Error("These settings need the stores of an embedded browser around them");
  return stores;
}
