import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { QuitBridge, QuitRequest } from "#shared/types/shell-dialogs.ts";
import { subscribe } from "./calls.ts";

export function createQuitApi(transport: BridgeTransport): QuitBridge {
  return {
    onShow: (callback) =>
      subscribe<QuitRequest>(transport, "quit:show", (request) => {
        // The shell goes on without an answer from a page that nobody listens in.
        transport.message("quit:show-ack");
        callback(request);
      }),
    closeWindow: () => transport.message("quit:close-window"),
    quitApp: () => transport.message("quit:quit-app"),
    cancel: () => transport.message("quit:cancel"),
  };
}
