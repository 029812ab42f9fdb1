import { recordOf } from "#shared/json.ts";
import type { DaemonStatus } from "#shared/types/daemon.ts";
import type { Shell } from "../shell.ts";

// Holds the place of the line to the local daemon, and answers as one that is not connected.

const DAEMON_NOT_CONNECTED_ERROR = "Tovane background service is not connected";

export function registerDaemonIpc({ calls, registry }: Shell) {
  calls.handle(
    "daemon:getStatus",
    (): DaemonStatus => ({ connected: false, metadata: null, bootstrapError: null }),
  );
  calls.on("computer:send", (_, call) => {
    const { type, id, method } = recordOf(call);
    if (type !== "rpc" || !id || !method) return;
    const answer = { type: "rpc-response", id, error: DAEMON_NOT_CONNECTED_ERROR };
    for (const { window } of registry.getAll()) window.page.send("computer:message", answer);
  });
}

export async function callDaemon(_method: string, _params: object, _timeoutMs: number) {
  throw new Error(DAEMON_NOT_CONNECTED_ERROR);
}
