import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { QuitBridge, QuitRequest } from "#shared/types/shell-dialogs.ts";
import { request, subscribe } from "./calls.ts";

interface QuitApi {
  quit: QuitBridge;
  /** For the close button of the window. */
  close(): void;
}

export function createQuitApi(transport: BridgeTransport): QuitApi {
  let listeners = 0;
  const quit: QuitBridge = {
    onShow(callback) {
      listeners++;
      const stopListening = subscribe<QuitRequest>(transport, "quit:show", (request) => {
        // The shell goes on without an answer from a page that nobody listens in.
        transport.message("quit:show-ack");
        callback(request);
      });
      return () => {
        listeners--;
        stopListening();
      };
    },
    listLosses: (userId) => request(transport, "quit:listLosses", userId),
    noteDrawn: () => transport.message("quit:drawn"),
    closeWindow: () => transport.message("quit:close-window"),
    quitApp: () => transport.message("quit:quit-app"),
    cancel: () => transport.message("quit:cancel"),
  };
  return {
    quit,
    close() {
      if (listeners > 0) transport.message("quit:request");
      // A page that is starting, or has failed to, can ask nothing.
      else void request(transport, "window:close");
    },
  };
}
