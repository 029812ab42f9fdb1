import { stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { recordOf, textOf } from "#shared/json.ts";
import { fileNotFound } from "#shared/types/failure-codes.ts";
import type { Shell } from "../shell.ts";

/** Before any window: pages ask as soon as they stand, also while the line is still to come. */
export function registerDaemonIpc({ calls, daemon }: Shell) {
  calls.handle("daemon:getStatus", () => daemon.status);
  calls.handle("device:getMachineToken", () => daemon.machineToken);
  calls.handle("computer:openFile", async (_, path: string | undefined) => {
    const stats = path && isAbsolute(path) ? await stat(path).catch(() => null) : null;
    // As the daemon says it.
    if (!stats?.isFile()) throw new Error(fileNotFound);
    return path;
  });
  calls.on("computer:send", (_, call) => {
    const { type, params, ...names } = recordOf(call);
    const id = textOf(names.id);
    const method = textOf(names.method);
    if (type === "rpc" && id && method) void daemon.relay({ type, id, method, params });
  });
}
