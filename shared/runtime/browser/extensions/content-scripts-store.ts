import { action, observable, observableRef } from "mobx";
import type { ExtensionContextMenuItem } from "../../../types/extension-bridge.ts";

/** An entry that an extension adds to the menu of web pages. */
export type ExtensionMenuItem = Omit<ExtensionContextMenuItem, "browserExtensionId" | "id"> & {
  appId: string;
};

type MenuItemFields = Omit<ExtensionMenuItem, "appId" | "menuId" | "contexts"> & {
  contexts?: string[] | null;
};

export interface OpenSidePanel {
  appId: string;
  path: string;
}

export interface ExtensionOmniboxSuggestion {
  content: string;
  description: string;
}

/** What extensions have asked for since this page was loaded. They are named by the ids of their rows. */
export class BrowserContentScriptsStore {
  @observableRef private accessor menuItems: readonly ExtensionMenuItem[] = [];
  @observableRef accessor sidePanelBehavior = { openPanelOnActionClick: false };
  private readonly sidePanelPaths = observable.map<string, string>();
  /** By the ids of the pages beside which they are open. */
  private readonly openSidePanels = observable.map<string, OpenSidePanel>([], { deep: false });
  readonly omniboxDefaultSuggestions = observable.map<string, { description: string }>();
  readonly omniboxSuggestions = observable.map<string, readonly ExtensionOmniboxSuggestion[]>([], {
    deep: false,
  });

  // ---- menus

  @action addContextMenu(appId: string, { id, ...fields }: MenuItemFields & { id: string }) {
    const item = { ...fields, appId, menuId: id, contexts: fields.contexts ?? ["all"] };
    this.menuItems = [...this.menuItems.filter(isOther(appId, id)), item];
  }

  @action updateContextMenu(appId: string, id: string, changes: Partial<MenuItemFields>) {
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

  // ---- side panels

  getSidePanelPath(appId: string): string | null {
    return this.sidePanelPaths.get(appId) ?? null;
  }

  @action setSidePanelOptions(appId: string, { path }: { path?: string | null }) {
    if (path) this.sidePanelPaths.set(appId, path);
  }

  /** An extension without a page for it has none to open. */
  @action openSidePanel(appId: string, browserTabId: string) {
    const path = this.getSidePanelPath(appId);
    if (path) this.openSidePanels.set(browserTabId, { appId, path });
  }

  /** Without a page, all of them. */
  @action closeSidePanel(browserTabId?: string | null) {
    if (browserTabId) this.openSidePanels.delete(browserTabId);
    else this.openSidePanels.clear();
  }

  getOpenSidePanelForTab(browserTabId: string): OpenSidePanel | null {
    return this.openSidePanels.get(browserTabId) ?? null;
  }

  isSidePanelOpenOnTab(appId: string, browserTabId: string): boolean {
    return this.getOpenSidePanelForTab(browserTabId)?.appId === appId;
  }

  @action setSidePanelBehavior({ openPanelOnActionClick }: { openPanelOnActionClick?: unknown }) {
    this.sidePanelBehavior = { openPanelOnActionClick: openPanelOnActionClick === true };
  }

  // ---- what extensions propose in the address field

  @action setOmniboxDefaultSuggestion(
    appId: string,
    { description = "" }: { description?: string },
  ) {
    this.omniboxDefaultSuggestions.set(appId, { description });
  }

  @action setOmniboxSuggestions(appId: string, suggestions: readonly ExtensionOmniboxSuggestion[]) {
    this.omniboxSuggestions.set(appId, suggestions);
  }
}

function isOther(appId: string, menuId: string) {
  return (item: ExtensionMenuItem) => item.appId !== appId || item.menuId !== menuId;
}
