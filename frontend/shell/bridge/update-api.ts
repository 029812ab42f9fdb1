import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { UpdateBridge } from "#shared/types/updates.ts";
import { request, subscribe } from "./calls.ts";

export function createUpdateApi(transport: BridgeTransport): UpdateBridge {
  return {
    onStatus: (listener) => subscribe(transport, "update:status", listener),
    checkNow: () => request(transport, "update:checkNow"),
    installNow: () => void request(transport, "update:installNow"),
  };
}
