import { randomUUID } from "node:crypto";
import type { ExtensionHooks } from "#platform/browser-engine/contract.ts";
import type { NewTabRequest } from "#shared/types/browser-bridge.ts";
import { isLoopbackHost } from "#shared/url/own-addresses.ts";
import { isWebStoreUrl, webStoreHost } from "#shared/url/web-store.ts";
import { isIncognito } from "../browser/tab-placements.ts";
import type { Shell } from "../shell.ts";
import { ExtensionRuntime } from "../start/extension-runtime.ts";
import { serviceUrl, shellPageUrl } from "../windows/loading/shell-page-url.ts";
import { materializeExtensionRuntimeCopy } from "./runtime-copies.ts";

/** Each name of this machine leads there, and whoever is let in can do what the user can. */
function ownServers({ debugServer, environment }: Shell): string[] {
  const { debugPort, debugServerPort } = environment;
  const ports = [debugServer?.port ?? debugServerPort, debugPort].filter((port) => port !== null);
  const pages = [serviceUrl(environment), shellPageUrl(environment)].flatMap((url) => {
    const { protocol, hostname, port } = new URL(url);
    // Other names below "localhost" are those of sites.
    const names = isLoopbackHost(hostname) ? ["localhost", "127.0.0.1", "[::1]"] : [hostname];
    return names.map((name) => `${protocol}//${name}${port && `:${port}`}/*`);
  });
  return [...ports.map((port) => `*://*:${port}/*`), ...pages];
}

/** What the engine asks of the shell for the extensions of its pages. */
export function extensionHooks(shell: Shell): ExtensionHooks {
  const { host, appData, environment, extensionRequests } = shell;
  const runtime = () => new ExtensionRuntime(host.app);
  return {
    storeHost: webStoreHost(serviceUrl(environment)),
    get ownServers() {
      return ownServers(shell);
    },
    isStore(browserTabId, url) {
      const placement = shell.browser.placements.find(browserTabId);
      const isPrivate = !placement || isIncognito(placement);
      return !isPrivate && isWebStoreUrl(url, serviceUrl(environment));
    },
    loadRuntime: () => runtime().load("partition-runtime"),
    async resolveExtensionPath({ extensionPath, partition, extensionId, bundleHash }) {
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
    requestTabCreate(partition, { url, active }) {
      const browserTabId = randomUUID();
      const opener = shell.browser.placements.lastFocusedIn(partition)?.browserTabId;
      const request: NewTabRequest = {
        url,
        activate: active,
        browserTabId,
        sourceBrowserTabId: opener,
      };
      const { browserTabs } = extensionRequests.windowFor(partition);
      browserTabs.sendToRenderer("browser:onNewTabRequested", request);
      return browserTabId;
    },
  };
}
