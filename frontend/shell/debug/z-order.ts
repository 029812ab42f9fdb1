/*
 * Builds a plain snapshot of the views that lie over a window's page. Each view is listed with its
 * index, bounds and page, and with a role found by comparing its page id with the overlay host
 * first and the browser tabs after that. Bounds that can't be read, and pages already destroyed,
 * become null, so one dying view doesn't spoil the whole answer.
 */
import type { View } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const longestAddress = 70;

/** What lies above the page of a window, the lowest first. */
export function describeZOrder(shellWindow: ShellWindow) {
  const { id, window, browserTabs, overlays } = shellWindow;
  if (window.isDestroyed()) throw new Error("Window is unavailable");
  // A later child lies higher: with three children, z 2 is the one marked as top.
  const { children } = window.content;
  return {
    windowId: id,
    total: children.length,
    activeBrowserTabId: [...browserTabs.visibleTabIds].at(-1) ?? null,
    hostOpenPanels: overlays.host?.openPanels ?? null,
    stack: children.map((view, z) => ({
      z,
      top: z === children.length - 1,
      role: roleOf(view, shellWindow),
      bounds: attempt(() => view.getBounds()) ?? null,
      wc: view.page.isDestroyed()
        ? null
        : { id: view.page.id, url: view.page.getURL().slice(0, longestAddress) },
    })),
  };
}

function roleOf({ page }: View, { browserTabs, overlays }: ShellWindow): string {
  if (overlays.host?.ownsWebContents(page.id)) return "overlay-host (omnibox/suggestions)";
  const tab = [...browserTabs.views].find(([, view]) => view.page.id === page.id);
  return tab ? `browser-tab:${tab[0]}` : "other";
}
