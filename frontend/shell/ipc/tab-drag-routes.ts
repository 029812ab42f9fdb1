/*
 * Tells a window's page which tabs it should take in: those kept for it since it was opened, and
 * its incognito tabs that are not among them. The page acknowledges the former by id, and until
 * then they are offered again.
 */
import type { TabConfig } from "#shared/types/tab-config.ts";
import type { TabAttachPayload } from "#shared/types/tab-drag.ts";
import { isIncognito } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

export function registerTabDragRoutes(shell: Shell) {
  const { calls, initialTabs } = shell;
  calls.handle("tab:flushPendingAttached", ({ sender }) => {
    // The window is resolved by hand so that a page in none gets an empty list.
    const window = calls.resolveWindow(sender);
    if (!window) return [];
    const offered = initialTabs.initialAttachedForWindow(window.id);
    return [...offered, ...incognitoTabsOf(shell, window, offered)];
  });
  calls.registerWindowIpc<{ pendingAttachId?: string }>(
    "tab:ackPendingAttached",
    ({ id }, _, ack) => initialTabs.ackInitialAttached(id, ack?.pendingAttachId),
  );
}

/** A client stores none of these, so one that has loaded anew has lost their tabs. The pages are still there. */
function incognitoTabsOf(
  { browser }: Shell,
  window: ShellWindow,
  offered: TabAttachPayload[],
): TabAttachPayload[] {
  const offeredIds = offered.flatMap(({ tabs }) => tabs.map(({ config }) => idOfPage(config)));
  return browser.placements.in(window).flatMap((placement) => {
    const { browserTabId, spaceId: sourceSpaceId } = placement;
    const status = browser.getTabStatus(browserTabId);
    // A tab that is already offered is skipped, or the page would get it twice.
    if (!isIncognito(placement) || !status || offeredIds.includes(browserTabId)) return [];
    const { url, title } = status;
    const config = { type: "browser" as const, browserTabId, url, title, incognito: true };
    // There is no pendingAttachId to acknowledge, so these come with every request while their
    // pages last.
    return [{ tabs: [{ config }], targetPaneId: null, sourceSpaceId }];
  });
}

function idOfPage(config: TabConfig): string | undefined {
  return config.type === "browser" ? config.browserTabId : undefined;
}
