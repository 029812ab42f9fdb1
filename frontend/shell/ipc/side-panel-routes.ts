/*
 * Lets a window's page list, place, show, focus and close its side panels. Every message is handed
 * to the panel manager of the window it came from, so a page names a tab but never a window.
 */
import type { Rect } from "#platform/desktop/contract.ts";
import type { BrowserSidePanelManager } from "../extensions/browser-side-panel.ts";
import type { Shell } from "../shell.ts";

/** By which a window's client gives the pages beside those of its tabs their place. */
export function registerSidePanelRoutes({ calls }: Shell) {
  // Adds the common prefix, so "Focus" is heard on "browser:sidePanelFocus", and drops messages
  // that have no browserTabId.
  const on = <Fields>(
    channel: string,
    act: (panels: BrowserSidePanelManager, tabId: string, fields: Fields) => void,
  ) =>
    calls.registerWindowIpcOneWay<Fields & { browserTabId: string }>(
      `browser:sidePanel${channel}`,
      ({ browserSidePanel }, _, panel) =>
        panel?.browserTabId && act(browserSidePanel, panel.browserTabId, panel),
    );
  calls.registerWindowIpc("browser:sidePanelList", ({ browserSidePanel }) => browserSidePanel.list);
  on<{ bounds: Rect }>("SetBounds", (panels, tabId, { bounds }) => panels.resize(tabId, bounds));
  on<{ isVisible: boolean }>("SetVisible", (panels, tabId, { isVisible }) =>
    isVisible ? panels.showView(tabId) : panels.hideView(tabId),
  );
  on("Focus", (panels, tabId) => panels.focusPanel(tabId));
  on("Close", (panels, tabId) => panels.closePanel(tabId));
}
