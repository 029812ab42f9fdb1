import type { BridgeScope } from "#platform/desktop/contract.ts";
import type { AmbientSnapshot } from "#shared/types/ambient.ts";
import type { AmbientHotkey, AmbientPageBridge } from "#shared/types/ambient-page.ts";
import { subscribe } from "./calls.ts";

/** Gives the page of the voice assistant's window its few calls, and nothing else of the program. */
export function installAmbientBridge({
  transport,
  expose,
}: Pick<BridgeScope, "transport" | "expose">) {
  /** The last message comes before the page has its texts, and listens. */
  const follow = <Message>(channel: string) => {
    let last: Message | undefined;
    subscribe<Message>(transport, channel, (message) => {
      last = message;
    });
    return (listener: (message: Message) => void) => {
      if (last !== undefined) listener(last);
      return subscribe(transport, channel, listener);
    };
  };
  expose("ambient", {
    onSnapshot: follow<AmbientSnapshot>("ambient:snapshot"),
    onLive: (listener) => subscribe(transport, "ambient:live", listener),
    onHotkey: follow<AmbientHotkey>("ambient:hotkey"),
    action: (action) => transport.message("ambient:action", action),
    setInteractive: (overChrome, focusable) =>
      transport.message("ambient:setInteractive", { overChrome, focusable }),
    setPieces: (pieces) => transport.message("ambient:setPieces", pieces),
  } satisfies AmbientPageBridge);
}
