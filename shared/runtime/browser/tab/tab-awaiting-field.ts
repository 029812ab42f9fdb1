import type { AppRuntime } from "../../app-runtime.ts";
import type { BrowserTab } from "./browser-tab.ts";

/** The tab for whose address the next letters are, while its field is still on its way. */
export function tabAwaitingField({ panes }: AppRuntime): BrowserTab | null {
  const { activeTab: tab } = panes.activePane.tabs;
  if (tab?.type !== "browser" || !tab.addressBarFocused || !panes.isTabShown(tab.id)) return null;
  return document.querySelector(`[data-browser-toolbar="${tab.id}"]`) ? null : tab;
}
