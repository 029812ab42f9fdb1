import { stat } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { listOf, recordOf, textOf } from "#shared/json.ts";
import { FIND_BROWSER_METHOD } from "#shared/types/computer-line.ts";
import type { Shell } from "../shell.ts";

/** Before any window: pages ask as soon as they stand, also while the line is still to come. */
export function registerDaemonIpc(shell: Shell) {
  const { calls, daemon } = shell;
  daemon.localMethods.set(FIND_BROWSER_METHOD, (params) => findBrowser(shell, params));
  calls.handle("daemon:getStatus", () => daemon.status);
  calls.handle("device:getMachineToken", () => daemon.machineToken);
  calls.handle("computer:openFile", async (_, path: string | undefined) => {
    const stats = path && isAbsolute(path) ? await stat(path).catch(() => null) : null;
    // As the daemon says it.
    if (!stats?.isFile()) throw new Error("file_not_found");
    return path;
  });
  calls.on("computer:send", (_, call) => {
    const { type, params, ...names } = recordOf(call);
    const id = textOf(names.id);
    const method = textOf(names.method);
    if (type === "rpc" && id && method) void daemon.relay({ type, id, method, params });
  });
}

/** As the daemon knows the web pages: incognito ones are in none of its lists. */
async function findBrowser({ daemon, registry }: Shell, wanted: Record<string, unknown>) {
  const listTabs = daemon.localMethods.get("browser.engine.lifecycle.list");
  if (!listTabs) return null;
  const tabs = listOf(recordOf(await listTabs({})).value).map(recordOf);
  if (tabs.some(({ browserTabId }) => browserTabId === wanted.browserTabId)) return "tab";
  const isShown = registry.getAll().some(({ currentSpaceId }) => currentSpaceId === wanted.spaceId);
  return wanted.spaceId && isShown ? "space" : null;
}
