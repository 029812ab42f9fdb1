/*
 * Builds the ambient part of a page's bridge. What the page reports goes out as messages without
 * an answer; actions and voice keys come in through subscriptions, each of which returns the
 * function that ends it.
 */
import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { AmbientBridge } from "#shared/types/ambient.ts";
import { subscribe } from "./calls.ts";

export function createAmbientApi(transport: BridgeTransport): Required<AmbientBridge> {
  return {
    pushSnapshot: (snapshot) => transport.message("ambient:pushSnapshot", snapshot),
    pushLive: (patch) => transport.message("ambient:pushLive", patch),
    setRecording: (isRecording) => transport.message("ambient:recording", isRecording),
    setOpen: (isOpen) => transport.message("ambient:open", isOpen),
    onAction: (listener) => subscribe(transport, "ambient:action", listener),
    onVoiceKey: (listener) => subscribe(transport, "ambient:voice-key", listener),
  };
}
