import type { MenuItem, Menus, PopupMenu } from "../contract.ts";
import { chooseItem } from "../menu-roles.ts";
import type { Memory } from "./host.ts";
import { Noted } from "./noted.ts";

export class MemoryMenus extends Noted implements Menus {
  applicationMenu: MenuItem[] = [];

  constructor(private readonly memory: Memory) {
    super(memory.calls);
  }

  popup({ items, onClose }: PopupMenu) {
    const chosen = this.memory.answers.menu(items);
    const { page } = this.memory.focus;
    queueMicrotask(() => {
      // In this order, because a shell must cope with it.
      onClose?.();
      if (chosen) chooseItem(chosen, page);
    });
  }

  setApplicationMenu(items: MenuItem[]) {
    this.applicationMenu = items;
  }
}
