import type { OverlayClient } from "#shared/runtime/overlay/overlay-client.ts";
import type { OpenTab } from "#shared/runtime/tabs/open-tab.ts";
import {
  runTabContextMenuAction,
  tabContextMenuItems,
} from "#shared/runtime/tabs/service/tab-context-menu.ts";
import type { TabsStore } from "#shared/runtime/tabs/tabs-store.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import {
  menuEntriesFromChildren,
  nativeItemsToMenuElements,
} from "../../components/menu/menu-elements.tsx";
import { isNativeMenuAvailable, type MenuPoint } from "../../components/menu/native-menu.ts";
import { chooseNatively } from "../../components/menu/native-menu-triggers.tsx";
import { OverlayMenu } from "../../components/menu/use-overlay-menu.ts";
import { runtime } from "../../runtime.ts";

const menuWidth = 220;

/** The one context menu of all the chips in a strip; its entries are made when it opens. */
export class StripMenu {
  private readonly drawn = new OverlayMenu();

  constructor(client: OverlayClient | null) {
    this.drawn.client = client;
  }

  open(items: readonly NativeMenuItem[], point: MenuPoint, onSelect: (id: string) => void) {
    if (isNativeMenuAvailable()) {
      // The system's menu stops the page at once, so the event has to be over.
      return void setTimeout(() => void chooseNatively(items, point, { onSelect }));
    }
    const entries = menuEntriesFromChildren(nativeItemsToMenuElements(items, onSelect));
    this.drawn.readEntries = () => entries;
    this.drawn.open({ trigger: "contextmenu", point, minWidth: menuWidth });
  }

  async openForTab(tab: OpenTab, store: TabsStore, point: MenuPoint) {
    const browser = window.tovane?.browser;
    const canMoveBrowserTab =
      tab.type === "browser" && !store.isInMultiSelection(tab.id) && !!browser?.moveTabToWindow;
    const otherWindows = canMoveBrowserTab ? await listOtherWindows() : [];
    const items = tabContextMenuItems(runtime, tab.id, { canMoveBrowserTab, otherWindows });
    this.open(items, point, (actionId) => {
      void runTabContextMenuAction(runtime, tab.id, actionId, {
        moveBrowserTabToWindow: (tabId, targetWindowId) =>
          void browser?.moveTabToWindow?.({ tabId, targetWindowId }),
      });
    });
  }

  close() {
    this.drawn.close();
  }
}

async function listOtherWindows() {
  const own = window.tovane?.window;
  const windows = await own?.list?.().catch(() => []);
  return (windows ?? []).filter(({ id }) => id !== own?.id);
}
