/*
 * Connects the messages that pages send during a tab drag to the single drag held by `tabDrags`,
 * and hands pages the tabs that wait for them. A drag begins with `tab:startDrag`, is lifted by
 * `tab:detachDrag`, follows the moves and closes with `tab:endDrag` or `tab:cancelDrag`. Where a
 * window matters, it is found from the sender of the call. A page that has loaded flushes its
 * pending tabs first and acknowledges them by id afterwards.
 */
import type { Point } from "#platform/desktop/contract.ts";
import type { TabAttachPayload, TabDragStart, TabLuggage } from "#shared/types/tab-drag.ts";
import { isIncognito } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { idOfPage } from "./initial-tabs.ts";

interface ScreenPoint {
  screenX?: number;
  screenY?: number;
}

export function registerTabDragRoutes(shell: Shell) {
  const { calls, initialTabs, tabDrags, windowSessions } = shell;
  calls.handle<TabDragStart>("tab:startDrag", ({ sender }, start) => {
    const source = calls.resolveWindow(sender);
    if (!source || !start) return { ok: false, error: "source window not found" };
    return tabDrags.startDrag(source, start);
  });
  calls.handle<{ luggage?: Record<string, TabLuggage> }>("tab:detachDrag", (_, options) =>
    tabDrags.detachDrag(options?.luggage),
  );
  calls.on<ScreenPoint>("tab:moveDrag", (_, place) => {
    const point = pointOf(place);
    if (point) tabDrags.moveDrag(point);
  });
  // A release without two numeric coordinates still ends the drag, at the last point the pointer
  // is known to have had.
  calls.handle<ScreenPoint>("tab:endDrag", (_, place) => tabDrags.endDrag(pointOf(place)));
  calls.handle<{ paneId?: string }>("tab:setDragTarget", ({ sender }, target) => {
    const window = calls.resolveWindow(sender);
    if (!window) return { ok: false, error: "target window not found" };
    return tabDrags.setDragTarget(window, target?.paneId);
  });
  calls.handle("tab:cancelDrag", () => tabDrags.cancelDrag());

  calls.handle("tab:flushPendingAttached", ({ sender }) => {
    const window = calls.resolveWindow(sender);
    if (!window) return [];
    const offered = initialTabs.flush(window);
    // The incognito entries carry no `pendingAttachId`, so no acknowledgement removes them: each
    // flush lists them again while they lie in this window.
    return [...offered, ...incognitoTabsOf(shell, window, offered)];
  });
  calls.registerWindowIpc<{ pendingAttachId?: string }>(
    "tab:ackPendingAttached",
    ({ id, typedKeys }, _, ack) => {
      initialTabs.ackInitialAttached(id, ack?.pendingAttachId);
      typedKeys.noteTabs();
      windowSessions.scheduleSave();
    },
  );
}

function pointOf(place: ScreenPoint | undefined): Point | undefined {
  const { screenX: x, screenY: y } = place ?? {};
  return typeof x === "number" && typeof y === "number" ? { x, y } : undefined;
}

/** A client stores none of these, so one that has loaded anew has lost their tabs. The pages are still there. */
function incognitoTabsOf(
  { browser }: Shell,
  window: ShellWindow,
  offered: TabAttachPayload[],
): TabAttachPayload[] {
  // A page that is already part of a pending offer must not come twice, or the strip would get two
  // tabs for it.
  const offeredIds = offered.flatMap(({ tabs }) => tabs.map(({ config }) => idOfPage(config)));
  return browser.placements.in(window).flatMap((placement) => {
    const { browserTabId, spaceId: sourceSpaceId } = placement;
    const status = browser.getTabStatus(browserTabId);
    if (!isIncognito(placement) || !status || offeredIds.includes(browserTabId)) return [];
    const { url, title } = status;
    const config = { type: "browser" as const, browserTabId, url, title, incognito: true };
    return [{ tabs: [{ config }], targetPaneId: null, sourceSpaceId }];
  });
}
