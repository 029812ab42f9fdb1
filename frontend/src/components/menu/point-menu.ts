import type { OverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { menuEntriesFromChildren, nativeItemsToMenuElements } from "./menu-elements.tsx";
import { isNativeMenuAvailable, type MenuPoint } from "./native-menu.ts";
import { chooseNatively } from "./native-menu-triggers.tsx";
import { OverlayMenu } from "./use-overlay-menu.ts";

const menuWidth = 220;

/** The one context menu of many rows or chips; its entries are made when it opens. */
export class PointMenu {
  private readonly drawn = new OverlayMenu();

  constructor(
    client: OverlayClient | null,
    private readonly onOpenChange: (open: boolean) => void = () => {},
  ) {
    this.drawn.client = client;
    this.drawn.onOpenChange = onOpenChange;
  }

  open(items: readonly NativeMenuItem[], point: MenuPoint, onSelect: (id: string) => void) {
    if (items.length === 0) return;
    if (isNativeMenuAvailable()) {
      // The system's menu stops the page at once, so the event has to be over.
      const { onOpenChange } = this;
      return void setTimeout(() => void chooseNatively(items, point, { onSelect, onOpenChange }));
    }
    const entries = menuEntriesFromChildren(nativeItemsToMenuElements(items, onSelect));
    this.drawn.readEntries = () => entries;
    this.drawn.open({ trigger: "contextmenu", point, minWidth: menuWidth });
  }

  close() {
    this.drawn.close();
  }
}
