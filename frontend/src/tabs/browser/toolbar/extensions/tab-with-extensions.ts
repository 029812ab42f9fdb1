/*
 * Narrows a tab and its browser to what the extension controls use, so that any object with these
 * members can stand in for a whole BrowserTab. The members are picked from the real types, so a
 * changed signature shows up here at compile time.
 */
import type { ActionLooks } from "#shared/runtime/browser/extensions/action-looks.ts";
import type { BrowserExtensionsLayer } from "#shared/runtime/browser/extensions/browser-extensions-layer.ts";
import type { SidePanels } from "#shared/runtime/browser/extensions/side-panels.ts";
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
  /**
   * May be null, as may the side panels below, so readers need a fallback for both.
   */
  readonly actionLooks: Pick<ActionLooks, "lookOf"> | null;
  readonly sidePanels: Pick<SidePanels, "isSidePanelOpenOnTab" | "closeSidePanel"> | null;
}

/** As much of a tab as the controls of extensions use. */
export interface TabWithExtensions
  extends Pick<
    BrowserTab,
    | "browserTabId"
    | "incognito"
    | "url"
    | "extensionsMenuOpen"
    | "extensionsMenuAnchor"
    | "openExtensionsMenu"
    | "closeExtensionsMenu"
  > {
  readonly browser: InstalledExtensions;
}
