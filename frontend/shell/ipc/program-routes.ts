/*
 * Registers channels whose handlers don't need the sender's window: opening and closing windows,
 * opening addresses, the clipboard and facts about the device. Where a window is needed, the
 * registry gives the focused one. Further families, from signing in to tab signals, are then
 * registered by their own modules with the same shell.
 */
import { hostname } from "node:os";
import { registerAssetIpc } from "../assets/asset-ipc.ts";
import { registerShortcutIpc } from "../links/app-shortcuts.ts";
import { registerDefaultBrowserIpc } from "../links/default-browser.ts";
import type { Shell } from "../shell.ts";
import { registerSignInIpc } from "../sign-in/sign-in-attempts.ts";
import { registerBrowserPairingIpc } from "./browser-pairing.ts";
import { registerCookieImportIpc } from "./cookie-import.ts";
import { registerSnapshotRoutes } from "./snapshot-routes.ts";
import { registerTabSignalRoutes } from "./tab-signal-routes.ts";

/** The channels that serve every page alike, whichever window it lies in. */
export function registerWindowIndependentIpc(shell: Shell) {
  const { calls, registry, host, pageServer, quitConfirmation } = shell;

  calls.on("window:newWindow", () => shell.openWindow());
  // Goes through the quit confirmation instead of closing directly. Without a focused window
  // nothing happens.
  calls.on("window:closeFocused", () => {
    const window = registry.getFocusedWindow();
    if (window) void quitConfirmation.closeWindow(window);
  });

  // Falls back to the first window if none has the focus; with no window at all the address is
  // dropped.
  calls.handle("shell:openExternal", (_, url) =>
    registry.getFocusedOrFirst()?._openUrl(String(url)),
  );
  calls.handle("shell:openSystemBrowser", async (_, url) => {
    if (typeof url !== "string" || !/^https?:\/\//i.test(url)) return { success: false };
    await host.system.openExternal(url);
    return { success: true };
  });

  calls.handle("clipboard:writeText", (_, text) => {
    if (typeof text !== "string") throw new Error("clipboard:writeText requires a text string");
    host.system.writeClipboard(text);
  });

  calls.handle("service:isOwn", () => pageServer.isOwn());
  calls.handle("device:getId", () => shell.deviceId);
  // "desk.local" becomes "desk"; only an ending is cut.
  calls.handle("device:getName", () => hostname().replace(/\.local$/, ""));

  registerSignInIpc(shell);
  registerDefaultBrowserIpc(shell);
  registerShortcutIpc(shell);
  registerBrowserPairingIpc(shell);
  registerCookieImportIpc(shell);
  registerAssetIpc(shell);
  registerSnapshotRoutes(shell);
  registerTabSignalRoutes(shell);
}
