import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";

export function createBrowserApi(transport: BridgeTransport): ShellBridge["browser"] {
  return {
    setActiveViewSuspended: (options) =>
      transport.message("browser:setActiveViewSuspended", options),
    notifyBootOverlayShown: () => transport.message("browser:boot-overlay-shown"),
  };
}
