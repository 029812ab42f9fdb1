/*
 * Keeps the menu entries that extensions register, in one list in memory that each change replaces
 * with a new array. An entry is found by its extension and its own id together, so two extensions
 * can use the same id without touching each other's. Readers get copies of the entries.
 */
import { action, observableRef } from "mobx";
import type { ExtensionContextMenuItem } from "../../../types/extension-bridge.ts";

/** An entry that an extension adds to the menu of web pages. */
export type ExtensionMenuItem = Omit<ExtensionContextMenuItem, "browserExtensionId" | "id"> & {
  appId: string;
};

type MenuItemFields = Omit<ExtensionMenuItem, "appId" | "menuId" | "contexts"> & {
  contexts?: string[] | null;
};

/** What extensions have asked for since this page was loaded. They are named by the ids of their rows. */
export class BrowserContentScriptsStore {
  @observableRef private accessor menuItems: readonly ExtensionMenuItem[] = [];

  @action addContextMenu(appId: string, { id, ...fields }: MenuItemFields & { id: string }) {
    const item = { ...fields, appId, menuId: id, contexts: fields.contexts ?? ["all"] };
    // Adding an id again drops the earlier entry and puts the new one at the end, so no pair of
    // appId and menuId occurs twice.
    this.menuItems = [...this.menuItems.filter(isOther(appId, id)), item];
  }

  @action updateContextMenu(appId: string, id: string, changes: Partial<MenuItemFields>) {
    // Null and undefined leave a field as it was, while false or an empty text is taken over.
    const given = Object.entries(changes).filter(([, value]) => (value ?? null) !== null);
    const isKept = isOther(appId, id);
    this.menuItems = this.menuItems.map((item) =>
      isKept(item) ? item : { ...item, ...Object.fromEntries(given) },
    );
  }

  @action removeContextMenu(appId: string, id: string) {
    this.menuItems = this.menuItems.filter(isOther(appId, id));
  }

  @action clearContextMenus(appId: string) {
    this.menuItems = this.menuItems.filter((item) => item.appId !== appId);
  }

  getContextMenuItems(): ExtensionMenuItem[] {
    return this.menuItems.map((item) => ({ ...item }));
  }
}

function isOther(appId: string, menuId: string) {
  return (item: ExtensionMenuItem) => item.appId !== appId || item.menuId !== menuId;
}
