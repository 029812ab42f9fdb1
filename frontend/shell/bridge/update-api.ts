import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { UpdateBridge } from "#shared/types/updates.ts";
import { request, subscribe } from "./calls.ts";

export function createUpdateApi(transport: BridgeTransport): UpdateBridge {
  return {
    onStatus(listener) {
      const stop = subscribe(transport, "update:status", listener);
      void request(transport, "update:tellLast");
      return stop;
    },
    checkNow: () => request(transport, "update:checkNow"),
    installNow: () => void request(transport, "update:installNow"),
  };
}
