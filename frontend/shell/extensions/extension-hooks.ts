import { join } from "node:path";
import type { ExtensionHooks } from "#platform/browser-engine/contract.ts";
import type { Shell } from "../shell.ts";
import { ExtensionRuntime } from "../start/extension-runtime.ts";
import { materializeExtensionRuntimeCopy } from "./runtime-copies.ts";

/** What the engine asks of the shell for the extensions of its pages. */
export function extensionHooks({ host, appData }: Shell): ExtensionHooks {
  const runtime = () => new ExtensionRuntime(host.app);
  return {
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
    storageFolder: (partition) => join(appData.partition.root(partition), "extension-storage"),
    forwardUnknownApi: async ({ type }) => {
      throw new Error(`${type} is not available`);
    },
    requestTabCreate() {
      throw new Error("tabs.create is not available");
    },
    onOmniboxKeywordsChanged() {},
  };
}
