/*
 * Calls the registering function of each family of channels in turn, handing all of them the same
 * shell. It holds no state and returns nothing. In the families built on the window wrapper, the
 * window is looked up from the sender at each call, so one registration also serves windows opened
 * later.
 */
import { registerFocusRoutes } from "../focus/focus-routes.ts";
import { registerMountRoutes } from "../local-files/mount-protocol.ts";
import { registerMenuRoutes } from "../menus/menu-routes.ts";
import { registerOverlayRoutes } from "../overlay/overlay-routes.ts";
import type { Shell } from "../shell.ts";
import { registerTabDragRoutes } from "../tab-drag/tab-drag-routes.ts";
import { registerAdblockRoutes } from "./adblock-routes.ts";
import { registerBrowserPageRoutes } from "./browser-page-routes.ts";
import { registerBrowserRoutes } from "./browser-routes.ts";
import { registerDownloadRoutes } from "./download-routes.ts";
import { registerExtensionInputRoutes } from "./extension-input-routes.ts";
import { registerExtensionRoutes } from "./extension-routes.ts";
import { registerExtensionUiRoutes } from "./extension-ui-routes.ts";
import { registerFileRoutes } from "./file-routes.ts";
import { registerPdfExport } from "./pdf-export.ts";
import { registerPreviewViewRoutes } from "./preview-view-routes.ts";
import { registerSidePanelRoutes } from "./side-panel-routes.ts";
import { registerWindowChromeRoutes } from "./window-chrome-routes.ts";
import { registerWindowRoutes } from "./window-routes.ts";

/** Registers the families of channels that concern a window, for those there are and all to come. */
export function registerRoutes(shell: Shell) {
  // The shell has to be filled before this runs: families such as those for files and PDF export
  // take their services out of it right away and keep those references.
  registerMenuRoutes(shell);
  registerFocusRoutes(shell);
  registerBrowserRoutes(shell);
  registerBrowserPageRoutes(shell);
  registerDownloadRoutes(shell);
  registerAdblockRoutes(shell);
  // The channels of extensions are spread over several modules: this one syncs and installs, while
  // the one for their buttons is registered further down.
  registerExtensionRoutes(shell);
  registerSidePanelRoutes(shell);
  registerExtensionInputRoutes(shell);
  registerExtensionUiRoutes(shell);
  registerOverlayRoutes(shell);
  registerPreviewViewRoutes(shell);
  registerWindowChromeRoutes(shell);
  registerFileRoutes(shell);
  registerMountRoutes(shell);
  registerPdfExport(shell);
  registerWindowRoutes(shell);
  registerTabDragRoutes(shell);
}
