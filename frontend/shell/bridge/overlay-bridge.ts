/*
 * Exposes two globals to the page of the panels: host, which brings panel orders in and sends
 * events out, and a small tovane. Window buttons are served here too, over the same channels that
 * the window itself uses.
 */
import type { BridgeScope } from "#platform/desktop/contract.ts";
import type { OverlayHostBridge } from "#shared/types/overlay-host.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import { request, subscribe } from "./calls.ts";
import { createAssetApi, createAuthApi } from "./system-api.ts";
import { createTypedKeysApi } from "./view-apis.ts";

/** Gives the page of the panels what they need, and no more: no account, and no panels of its own. */
export function installOverlayBridge(
  { transport, expose }: Pick<BridgeScope, "transport" | "expose">,
  { platform }: { platform: string },
) {
  expose("host", {
    onOpenPanel: (listener) => subscribe(transport, "overlay:openPanel", listener),
    onClosePanel: (listener) => subscribe(transport, "overlay:closePanel", listener),
    onUpdatePanel: (listener) => subscribe(transport, "overlay:updatePanel", listener),
    onCloseAll: (listener) => subscribe(transport, "overlay:closeAll", listener),
    onHostBounds: (listener) => subscribe(transport, "overlay:hostBounds", listener),
    emit: (event) => transport.message("overlay:event", event),
    typedKeys: createTypedKeysApi(transport),
    writeClipboard: (text) => request(transport, "clipboard:writeText", text),
    platform,
    window: {
      minimize: () => request(transport, "window:minimize"),
      toggleFullScreen: () => request(transport, "window:toggleFullScreen"),
      toggleMaximize: () => request(transport, "window:toggleMaximize"),
      // Asks to quit instead of closing outright. The close of createQuitApi turns to window:close
      // when its page has no quit listener; no such count is kept here, so this message goes out
      // every time.
      close: () => transport.message("quit:request"),
      onFullScreenChange: (listener) => subscribe(transport, "window:fullscreen", listener),
    },
  } satisfies OverlayHostBridge);
  // The same global name as in the full bridge, but with two members: code that runs in both pages
  // must expect the rest to be missing.
  expose("tovane", {
    asset: createAssetApi(transport),
    auth: createAuthApi(transport),
  } satisfies ShellBridge);
}
