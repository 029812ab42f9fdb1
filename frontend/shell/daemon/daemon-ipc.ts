import { recordOf, textOf } from "#shared/json.ts";
import type { Shell } from "../shell.ts";

/** Before any window: pages ask as soon as they stand, also while the line is still to come. */
export function registerDaemonIpc({ calls, daemon }: Shell) {
  calls.handle("daemon:getStatus", () => daemon.status);
  calls.handle("device:getMachineToken", () => daemon.machineToken);
  calls.on("computer:send", (_, call) => {
    const { type, params, ...names } = recordOf(call);
    const id = textOf(names.id);
    const method = textOf(names.method);
    if (type === "rpc" && id && method) void daemon.relay({ type, id, method, params });
  });
}
