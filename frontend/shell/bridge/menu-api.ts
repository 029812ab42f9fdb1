/*
 * Builds the menu and shortcut parts of the bridge. Menu commands arrive as bare signals, while
 * forwarded keys bring a payload. In the other direction the page sends its labels, login state
 * and shortcut keys as messages, and makes requests where it wants an answer.
 */
import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import type { ShellShortcuts } from "#shared/types/shell-shortcuts.ts";
import { request, subscribe, subscribeSignal } from "./calls.ts";

export function createMenuApi(transport: BridgeTransport): Required<ShellBridge>["menu"] {
  // Event and payload are both dropped, so a listener is called without arguments.
  const signal = (channel: string) => (listener: () => void) =>
    subscribeSignal(transport, channel, listener);
  return {
    onNewTab: signal("menu:newTab"),
    onNewIncognitoTab: signal("menu:newIncognitoTab"),
    onCloseTab: signal("menu:closeTab"),
    onReopenTab: signal("menu:reopenTab"),
    onPrevTab: signal("menu:prevTab"),
    onNextTab: signal("menu:nextTab"),
    onToggleBookmark: signal("menu:toggleBookmark"),
    onToggleBookmarksBar: signal("menu:toggleBookmarksBar"),
    onImportBrowserData: signal("menu:importBrowserData"),
    selectAll: () => request(transport, "menu:selectAll"),
    // The point is spread beside the items: { x: 3, y: 4 } is sent as { items, x: 3, y: 4 }.
    // Coming last, a key of the point named items would replace the list.
    showContextMenu: (items, point) =>
      request(transport, "menu:showContextMenu", { items, ...point }),
    setContextMenuLabels: (labels) => transport.message("menu:setContextMenuLabels", labels),
    setLoggedIn: (isLoggedIn) => transport.message("menu:setLoggedIn", isLoggedIn),
  };
}

/** The keys that frames and views hand on. Those of its own document the page hears itself. */
export function createShortcutApi(transport: BridgeTransport): Required<ShellShortcuts> {
  // Neither sync is answered, so the page cannot wait for new keys to take effect.
  return {
    syncShortcutKeys: (keys) => transport.message("shortcut:sync-keys", keys),
    syncHeldShortcutSessions: (sessions) =>
      transport.message("shortcut:sync-held-sessions", sessions),
    onShortcutForward: (listener) => subscribe(transport, "shortcut:forward", listener),
    onModifierFlags: (listener) => subscribe(transport, "shortcut:modifiers", listener),
    onHeldShortcut: (listener) => subscribe(transport, "shortcut:held", listener),
  };
}
