/*
 * Builds the native menu for one open tab and carries out the entry chosen from it. The two halves
 * are joined by action ids: tabContextMenuItems puts an id into each entry, and
 * runTabContextMenuAction takes it back and hands it to perform, so an id changed on one side must
 * change on the other. Both look the tab up by its id, since it may have closed while the menu was
 * showing. Both also ask the store for the tab's drag group, which decides whether closing means
 * one tab or several.
 */
import { t } from "@lingui/core/macro";
import type { BrowserTabMove, BrowserTabMoved } from "../../../types/browser-bridge.ts";
import type { NativeMenuItem } from "../../../types/menu.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { packTab } from "../windows/tab-luggage.ts";
import { appTitle } from "../windows/window-title.ts";
import type { OpenTab } from "./open-tab.ts";
import { canDiscussTab } from "./switcher/tabs-service.ts";
import type { TabsStore } from "./tabs-store.ts";

// These come with the strip, and so are no members of the service, which every start loads.

interface TabMenuOptions {
  /** By default, whether the session may use the program. */
  canPin?: boolean;
  /**
   * Unless this is set, a browser tab gets no entries for moving; other types never have them.
   */
  canMoveBrowserTab?: boolean;
  otherWindows?: readonly { id: string; title?: string }[];
}

interface TabMenuCallbacks {
  /**
   * Without this callback, or when it returns undefined, a move ends without an error. Only a
   * result whose ok is false counts as failed.
   */
  moveBrowserTabToWindow?(move: BrowserTabMove): Promise<BrowserTabMoved> | undefined;
}

/**
 * The window's id follows the prefix, so "move-to-window:7" stands for window "7". The submenu
 * itself has the id "move-to-window", without the colon, and is therefore not taken for a choice
 * of window.
 */
const moveToWindowPrefix = "move-to-window:";

/** Empty for a tab that is not open. */
export function tabContextMenuItems(
  { panes, session }: AppRuntime,
  tabId: string,
  { canPin = session.canAccessApp, canMoveBrowserTab, otherWindows = [] }: TabMenuOptions = {},
): NativeMenuItem[] {
  const store = panes.getTabStoreByTabId(tabId);
  const tab = store?.getTab(tabId);
  if (!store || !tab) return [];
  const selectedCount = store.dragGroupFor(tabId).length;
  // A group of three gets "Close 3 Tabs" and no entries for a single tab. The ids are those of the
  // ordinary menu, and perform measures the group again to tell the cases apart.
  if (selectedCount > 1) {
    return [
      item("close", t`Close ${selectedCount} Tabs`),
      item("close-others", t`Close Unselected`),
      item("close-all", t`Close all`),
    ];
  }
  const isInSidebar = panes.sidebarPins.isConfigPinned(tab.config);
  const inSidebar = isInSidebar ? t`Unpin from sidebar` : t`Pin to sidebar`;
  // A device that works as a computer has no such sidebar, and no conversations.
  const isUser = session.isLoggedInAsUser;
  // A group that does not apply is false or undefined here, and disappears below together with its
  // separator.
  const groups = [
    canPin && [
      item("toggle-pin", store.isTabPinned(tabId) ? t`Unpin tab` : t`Pin tab`),
      ...(isUser ? [item("toggle-sidebar-pin", inSidebar)] : []),
    ],
    closeItems(store, tab),
    tab.type === "browser" && canMoveBrowserTab && moveItems(otherWindows),
    tab.type === "thread" && [
      item("copy-name", t`Copy name`),
      item("rename", t`Rename`),
      item("delete-thread", t`Delete thread`),
    ],
    isUser && canDiscussTab(tab) && [item("discuss-with-ai", t`Discuss with AI`)],
  ];
  // Each group brings a separator in front of it, and the slice cuts off the very first. Without
  // pin entries the menu thus begins with "Close" and not with a line.
  return groups
    .flatMap((group): NativeMenuItem[] => (group ? [{ type: "separator" }, ...group] : []))
    .slice(1);
}

/** Never rejects: a toast tells of a failure. */
export async function runTabContextMenuAction(
  runtime: AppRuntime,
  tabId: string,
  actionId: string,
  callbacks: TabMenuCallbacks = {},
): Promise<void> {
  const store = runtime.panes.getTabStoreByTabId(tabId);
  const tab = store?.getTab(tabId);
  if (!store || !tab) return;
  try {
    // Some actions return a plain value and others a promise. The await inside the try brings a
    // rejection into the same catch as a direct throw; returning the promise unawaited would let
    // it escape.
    await perform(runtime, store, tab, actionId, callbacks);
  } catch (err) {
    runtime.logger.warn("tabs", `Menu action "${actionId}" failed`, { err });
    runtime.toast.error(t`Something went wrong`);
  }
}

function item(id: string, label: string): NativeMenuItem {
  return { type: "item", id, label };
}

/**
 * Left and right go by the order in which the strip is drawn. For the first of three tabs "Close
 * to the left" is missing, and a sole tab is offered only "Close".
 */
function closeItems({ visualTabOrder: order }: TabsStore, tab: OpenTab): NativeMenuItem[] {
  const hasOthers = order.length > 1;
  return [
    item("close", t`Close`),
    hasOthers && item("close-others", t`Close Others`),
    tab !== order[0] && item("close-left", t`Close to the left`),
    tab !== order.at(-1) && item("close-right", t`Close to the right`),
    hasOthers && item("close-all", t`Close all`),
  ].filter((entry) => entry !== false);
}

function moveItems(windows: NonNullable<TabMenuOptions["otherWindows"]>): NativeMenuItem[] {
  const toNew = item("move-to-new-window", t`Move tab to new window`);
  if (windows.length === 0) return [toNew];
  // An empty title falls back to the name of the app, just as a missing one does.
  const items = windows.map(({ id, title }) => item(moveToWindowPrefix + id, title || appTitle));
  return [toNew, { type: "submenu", id: "move-to-window", label: t`Move tab to window`, items }];
}

function perform(
  runtime: AppRuntime,
  store: TabsStore,
  tab: OpenTab,
  actionId: string,
  { moveBrowserTabToWindow }: TabMenuCallbacks,
): unknown {
  const { panes, session, tabs, thread } = runtime;
  const targets = store.dragGroupFor(tab.id);
  // Without a window id the tab goes to a new window. If the page may not be left, the move ends
  // before anything is packed or opened.
  const move = async (targetWindowId?: string) => {
    // There the page loads anew.
    if (tab.type !== "browser" || !(await runtime.browser.mayLeave(tab.browserTabId, true))) return;
    const luggage = await packTab(runtime, tab);
    // One of an earlier start that nobody has looked at has no page yet that could move.
    await runtime.browser.ensureBrowserTab(tab.browserTabId)?.open();
    const asked = { tabId: tab.browserTabId, targetWindowId, luggage };
    const moved = await moveBrowserTabToWindow?.(asked);
    // A failed move arrives as a value. Throwing it takes it to the catch in
    // runTabContextMenuAction, which logs it and shows the toast.
    if (moved?.ok === false) throw new Error(moved.error);
  };
  if (actionId.startsWith(moveToWindowPrefix)) {
    const windowId = actionId.slice(moveToWindowPrefix.length);
    // An id that consists of the prefix alone moves nothing; it must not pass for a move to a new
    // window.
    return windowId && move(windowId);
  }
  switch (actionId) {
    case "toggle-pin":
      // The caller can override canPin for the menu, so the session is asked once more before the
      // pin changes.
      return session.canAccessApp && store.togglePin(tab.id);
    case "toggle-sidebar-pin":
      return panes.sidebarPins.togglePinConfig(tab.config, tab.title);
    case "close":
      return targets.length > 1 ? store.closeSelectedTabs() : store.closeTab(tab.id);
    case "close-others":
      // Spares the whole drag group: with B and C selected among A to D, A and D close.
      return store.closeTabs(store.tabs.filter((other) => !targets.includes(other)));
    case "close-left":
      return store.closeTabsLeftOf(tab.id);
    case "close-right":
      return store.closeTabsRightOf(tab.id);
    case "close-all":
      return store.closeTabs(store.tabs);
    case "move-to-new-window":
      return move();
    case "copy-name":
      return tab.type === "thread" && thread.copyThreadName(tab.title);
    case "rename":
      return tab.type === "thread" && thread.promptRename(tab.threadId, tab.title);
    case "delete-thread":
      return tab.type === "thread" && thread.deleteThread(tab.threadId);
    case "discuss-with-ai":
      return canDiscussTab(tab) && tabs.discussTabWithAi(tab);
    // An unknown id is ignored without a toast.
    default:
      return undefined;
  }
}
