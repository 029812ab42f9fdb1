/*
 * Registers the channels by which a page syncs the extensions of its space, installs them, answers
 * their requests and passes on browser events. The sending window comes from the call wrapper, not
 * from the payload, and the work goes on to the extension services of the shell. A payload may be
 * missing, so handlers read it through defaults or optional access. Closing a window makes the
 * extension service forget it, without a call from the page.
 */
import type { ExtensionProductAnswer, ExtensionSync } from "#shared/types/extension-bridge.ts";
import type { ChromeEvent } from "#shared/types/extensions.ts";
import type { Shell } from "../shell.ts";

/** By which a window's client has the extensions of its space run in web pages, and answers what they ask. */
export function registerExtensionRoutes(shell: Shell) {
  const { calls, browser, extensions, extensionRequests, registry, environment } = shell;
  /** What installs extensions is loaded with the first of them. */
  const installer = () => import("../extensions/web-store-installer.ts");
  // Writes to stderr only when the environment asks for it.
  const trace = (text: string) => {
    if (environment.debugsExtensions) process.stderr.write(`[ext-timing] ipc.${text}\n`);
  };

  // The timing covers the whole sync, since the clock starts before it and stops once its actions
  // are there. A missing payload becomes an empty object, so its count is 0.
  calls.registerWindowIpc<ExtensionSync>(
    "browser:syncExtensions",
    async (shellWindow, _, sync = {} as ExtensionSync) => {
      const startedAt = performance.now();
      const count = sync.extensions?.length ?? 0;
      trace(`syncExtensions.entry partition=${sync.partition} extCount=${count}`);
      const actions = await extensions.syncEngineExtensions(shellWindow, sync);
      const totalMs = Math.round(performance.now() - startedAt);
      trace(`syncExtensions.return totalMs=${totalMs} actionCount=${actions.length}`);
      return actions;
    },
  );
  calls.registerWindowIpc<{ partition: string }>(
    "browser:deactivatePartition",
    async (shellWindow, _, request) => {
      if (request?.partition) await extensions.deactivate(shellWindow, request.partition);
    },
  );
  // A closed window can no longer send a call, so the shell itself starts the cleanup. Nothing
  // waits for its promise.
  registry.onCreated(({ shellWindow }) =>
    shellWindow.window.on("closed", () => void extensions.forgetWindow(shellWindow)),
  );

  calls.registerWindowIpc<{ extensionId: string }>(
    "browser:installChromeExtension",
    async (_, __, request) => {
      const { materializeChromeWebStoreExtension } = await installer();
      return materializeChromeWebStoreExtension(shell, {
        extensionId: request?.extensionId ?? "",
      });
    },
  );
  // Unlike the install above, which returns its result as it is, this one pins the version and
  // hash, and turns a refusal into an error, so the page's call rejects.
  calls.registerWindowIpc<{ extensionId: string; version: string; bundleHash: string }>(
    "browser:materializeExtensionBundle",
    async (_, __, request) => {
      const { materializeChromeWebStoreExtension } = await installer();
      const bundle = await materializeChromeWebStoreExtension(shell, {
        extensionId: request?.extensionId ?? "",
        expectedVersion: request?.version,
        expectedHash: request?.bundleHash,
      });
      if (bundle.refusal) throw new Error(bundle.refusal);
      return bundle;
    },
  );

  calls.registerWindowIpc<ExtensionProductAnswer>(
    "browser:resolveExtensionipcClientRequest",
    (_, __, answer) => extensionRequests.resolve(answer ?? { requestId: "" }),
  );
  calls.registerWindowIpc<{ partition: string; events: ChromeEvent[] }>(
    "browser:fireChromeEventAll",
    (shellWindow, _, { partition = "", events = [] } = {} as never) => {
      // Events for a partition that isn't this window's are dropped without an answer. Those let
      // through are broadcast in the order of the list.
      if (extensions.windowOf(partition) !== shellWindow) return;
      for (const event of events) browser.engine.extensions.broadcastChromeEvent(partition, event);
    },
  );
}
