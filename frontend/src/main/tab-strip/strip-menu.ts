/*
 * Builds and opens the context menu of a tab, then carries out the action picked there on that
 * same tab. The items depend on whether the tab can move to another window, so the windows are
 * asked for before anything opens.
 */
import type { OpenTab } from "#shared/runtime/workspace/tabs/open-tab.ts";
import {
  runTabContextMenuAction,
  tabContextMenuItems,
} from "#shared/runtime/workspace/tabs/tab-context-menu.ts";
import type { TabsStore } from "#shared/runtime/workspace/tabs/tabs-store.ts";
import type { MenuPoint } from "../../components/menu/native-menu.ts";
import { PointMenu } from "../../components/menu/point-menu.ts";
import { runtime } from "../../runtime.ts";

/** The one context menu of all the chips in a strip. */
export class StripMenu extends PointMenu {
  async openForTab(tab: OpenTab, store: TabsStore, point: MenuPoint) {
    const browser = window.tovane?.browser;
    const canMoveBrowserTab =
      tab.type === "browser" &&
      store.dragGroupFor(tab.id).length === 1 &&
      !!browser?.moveTabToWindow;
    // Only a movable browser tab waits for the window list. For others nothing is awaited, and the
    // menu opens within the same call.
    const otherWindows = canMoveBrowserTab ? await listOtherWindows() : [];
    const items = tabContextMenuItems(runtime, tab.id, { canMoveBrowserTab, otherWindows });
    this.open(items, point, (actionId) => {
      void runTabContextMenuAction(runtime, tab.id, actionId, {
        moveBrowserTabToWindow: (move) => browser?.moveTabToWindow?.(move),
      });
    });
  }
}

async function listOtherWindows() {
  // If there is no list, or asking for it fails, the result is empty rather than a rejection that
  // would keep the menu from opening.
  const own = window.tovane?.window;
  const windows = await own?.list?.().catch(() => []);
  return (windows ?? []).filter(({ id, isClosed }) => id !== own?.id && !isClosed);
}
