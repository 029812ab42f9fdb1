/*
 * Registers the channels for pressing an extension's button, opening its menu, resetting its data
 * and uninstalling it. The first three name a tab, which is first looked up in the calling window;
 * if it is gone, they end quietly. Otherwise the partition comes from the tab's placement, not
 * from the page. Uninstalling names no tab and goes straight to the extension service.
 */
import type {
  ExtensionActionRequest,
  ExtensionMenuRequest,
  ExtensionPress,
} from "#shared/types/extension-bridge.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

/** By which the client's page has the buttons of extensions do something. Their code is loaded with the first press. */
export function registerExtensionUiRoutes(shell: Shell) {
  const { calls, browser, extensions } = shell;
  /** Null for a press that has come late: the tab is gone, or lies in another window. */
  const placeOf = (shellWindow: ShellWindow, browserTabId: string) => {
    const placement = shellWindow.browserTabs.find(browserTabId);
    // The comparison with false matters: a tab without a view yields undefined, which counts as
    // gone just like a destroyed page.
    const isThere = placement && browser.engine.getView(browserTabId)?.page.isDestroyed() === false;
    return isThere ? placement : null;
  };
  const installed = (partition: string, browserExtensionId: string) =>
    browser.engine.extensions.installedExtension(partition, browserExtensionId);

  calls.registerWindowIpc<ExtensionPress>(
    "browser:toggleExtensionPopup",
    async (shellWindow, _, press) => {
      const placement = press && placeOf(shellWindow, press.browserTabId);
      if (!placement) return;
      // The same extension id can be looked up in several partitions, so the tab's own decides
      // which one is meant.
      const extension = installed(placement.partition, press.browserExtensionId);
      // Loaded only after the tab was found, so a late press loads nothing.
      const { pressExtensionAction } = await import("../extensions/press-action.ts");
      await pressExtensionAction(shell, placement, extension, press.anchor);
    },
  );
  calls.registerWindowIpc<ExtensionMenuRequest>(
    "browser:showExtensionActionContextMenu",
    async (shellWindow, _, request) => {
      const placement = request && placeOf(shellWindow, request.browserTabId);
      if (!placement) return;
      const menu = await import("../extensions/action-context-menu.ts");
      menu.showExtensionActionContextMenu(shell, placement, request);
    },
  );
  calls.registerWindowIpc<ExtensionActionRequest>(
    "browser:resetExtensionData",
    async (shellWindow, _, request) => {
      const placement = request && placeOf(shellWindow, request.browserTabId);
      if (!placement) return;
      const { partition } = placement;
      await extensions.resetData(partition, installed(partition, request.browserExtensionId));
    },
  );
  // No tab limits this: it concerns the extension wherever it is installed, not one partition.
  calls.registerWindowIpc<{ browserExtensionId: string }>(
    "browser:uninstallExtension",
    async (_, __, extension) => {
      if (extension) await extensions.uninstallEverywhere(extension.browserExtensionId);
    },
  );
}
