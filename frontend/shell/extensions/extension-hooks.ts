/*
 * Connects the browser engine to the shell's services for extensions. The engine calls these hooks
 * when it needs a path, a tab or a decision, and they look up the shell's state at that moment.
 * Runtime code is loaded only when asked for, and an extension's files are first copied to a
 * folder of its partition.
 */
import type { ExtensionHooks } from "#platform/browser-engine/contract.ts";
import { isWebStoreUrl, webStoreHost } from "#shared/url/web-store.ts";
import { ownServers } from "../browser/own-pages.ts";
import { isIncognito } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import { ExtensionRuntime } from "../start/extension-runtime.ts";
import { serviceUrl } from "../windows/loading/shell-page-url.ts";
import { materializeExtensionRuntimeCopy } from "./runtime-copies.ts";

/** What the engine asks of the shell for the extensions of its pages. */
export function extensionHooks(shell: Shell): ExtensionHooks {
  const { host, appData, environment, extensionRequests } = shell;
  const runtime = () => new ExtensionRuntime(host.app);
  return {
    storeHost: webStoreHost(serviceUrl(environment)),
    // A getter, so the list is worked out anew at each read and not fixed when the hooks are made.
    get ownServers() {
      return ownServers(shell);
    },
    isStore(browserTabId, url) {
      const placement = shell.browser.placements.find(browserTabId);
      // A tab without a known placement counts as private, so the store's privileges are withheld
      // in doubt.
      const isPrivate = !placement || isIncognito(placement);
      return !isPrivate && isWebStoreUrl(url, serviceUrl(environment));
    },
    loadRuntime: () => runtime().load("partition-runtime"),
    async resolveExtensionPath({ extensionPath, partition, extensionId, bundleHash }) {
      // The copy is made with both the bundle's hash and the runtime's version, so the version has
      // to be loaded first.
      const { getRuntimeVersion } = await runtime().load("runtime-version");
      return materializeExtensionRuntimeCopy({
        sourceDir: extensionPath,
        targetDir: appData.partition.extensionRuntimeDir(partition, extensionId),
        bundleHash,
        runtimeVersion: getRuntimeVersion(),
      });
    },
    storageFolder: appData.partition.extensionStorageRoot,
    forwardUnknownApi: extensionRequests.forward,
    onActionChanged: (partition, extensionId) => shell.extensions.tellLooks(partition, extensionId),
    restingTabs: (partition) => shell.restingTabs.in(partition),
    activeTabId: (partition) =>
      shell.extensions.windowOf(partition)?.browserTabs.activeTabIdIn(partition) ?? null,
  };
}
