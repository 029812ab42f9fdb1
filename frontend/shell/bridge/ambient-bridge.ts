import type { BridgeScope } from "#platform/desktop/contract.ts";
import type { AmbientSnapshot } from "#shared/types/ambient.ts";
import type { AmbientPageBridge } from "#shared/types/ambient-page.ts";
import { subscribe } from "./calls.ts";

/** Gives the page of the voice assistant's window its few calls, and nothing else of the program. */
export function installAmbientBridge({
  transport,
  expose,
}: Pick<BridgeScope, "transport" | "expose">) {
  let last: AmbientSnapshot | null = null;
  subscribe<AmbientSnapshot>(transport, "ambient:snapshot", (snapshot) => {
    last = snapshot;
  });
  expose("ambient", {
    // It comes before the page has its texts, and listens.
    onSnapshot(listener) {
      if (last) listener(last);
      return subscribe(transport, "ambient:snapshot", listener);
    },
    onLive: (listener) => subscribe(transport, "ambient:live", listener),
    onHotkey: (listener) => subscribe(transport, "ambient:hotkey", listener),
    action: (action) => transport.message("ambient:action", action),
    setInteractive: (overChrome, focusable) =>
      transport.message("ambient:setInteractive", { overChrome, focusable }),
    setPieces: (pieces) => transport.message("ambient:setPieces", pieces),
  } satisfies AmbientPageBridge);
}
