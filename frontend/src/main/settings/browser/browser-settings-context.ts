import { createContext, useContext } from "react";
import type { BrowserSettingsStores } from "#shared/runtime/browser/browser-settings-stores.ts";
import { runtime } from "../../../runtime.ts";

/** The gallery puts samples in the place of the runtime's own stores. */
export const BrowserSettingsContext = createContext<BrowserSettingsStores>(runtime);

export function useBrowserSettings(): BrowserSettingsStores {
  return useContext(BrowserSettingsContext);
}
