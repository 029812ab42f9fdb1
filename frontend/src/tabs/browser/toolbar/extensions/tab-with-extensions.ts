import type { BrowserExtensionsLayer } from "#shared/runtime/browser/extensions/browser-extensions-layer.ts";
import type { BrowserContentScriptsStore } from "#shared/runtime/browser/extensions/content-scripts-store.ts";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";

interface InstalledExtensions
  extends Pick<
    BrowserExtensionsLayer,
    | "extensionActions"
    | "pinnedExtensionActionsForUrl"
    | "isExtensionAllowedOnUrl"
    | "setExtensionPinned"
    | "setExtensionSiteAccessMode"
    | "toggleExtensionPopup"
    | "showExtensionActionContextMenu"
  > {
  readonly contentScripts: Pick<
    BrowserContentScriptsStore,
    "isSidePanelOpenOnTab" | "closeSidePanel"
  >;
}

/** As much of a tab as the controls of extensions use. */
export interface TabWithExtensions
  extends Pick<
    BrowserTab,
    | "browserTabId"
    | "url"
    | "extensionsMenuOpen"
    | "extensionsMenuAnchor"
    | "openExtensionsMenu"
    | "closeExtensionsMenu"
  > {
  readonly browser: InstalledExtensions;
}
