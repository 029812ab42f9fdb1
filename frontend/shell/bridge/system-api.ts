import type { BridgeScope, BridgeTransport } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { RuntimeErrorPayload } from "#shared/types/analytics.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import type { AuthBridge } from "#shared/types/sign-in.ts";
import { request, subscribe } from "./calls.ts";

export function createSystemApi(
  transport: BridgeTransport,
  pathForFile: BridgeScope["pathForFile"],
): ShellBridge {
  return {
    runtimeErrors: {
      // A report that fails would be one more error to report.
      onError: (callback) =>
        subscribe<RuntimeErrorPayload>(transport, "tovane:runtime-error", (payload) =>
          attempt(() => callback(payload)),
        ),
    },
    shell: {
      openExternal: (url) => request(transport, "shell:openExternal", url),
      openSystemBrowser: (url) => request(transport, "shell:openSystemBrowser", url),
      writeClipboard: (text) => request(transport, "clipboard:writeText", text),
      openPath: (path) => request(transport, "shell:openPath", path),
      detectBrowsers: () => request(transport, "shell:detectBrowsers"),
      pairExtension: (pairing) => request(transport, "shell:pairExtension", pairing),
      setAppFrameUnderlay: (color) => transport.message("shell:setAppFrameUnderlay", { color }),
    },
    getPathForFile: (file) => attempt(() => pathForFile(file)) ?? "",
    dialog: {
      openDirectory: () => request(transport, "dialog:openDirectory"),
      openFile: (choice) => request(transport, "dialog:openFile", choice),
    },
    export: { htmlToPdf: (document) => request(transport, "export:htmlToPdf", document) },
    browserImport: {
      scanCookies: (partition, cookies) =>
        request(transport, "browserImport:scanCookies", { partition, cookies }),
      importCookies: (partition, cookies) =>
        request(transport, "browserImport:importCookies", { partition, cookies }),
    },
    mount: {
      registerRoot: (containerId, absRoot) =>
        request(transport, "mount:registerRoot", { containerId, absRoot }),
      clearRoot: (containerId) => request(transport, "mount:clearRoot", { containerId }),
    },
    device: {
      getId: () => request(transport, "device:getId"),
      getName: () => request(transport, "device:getName"),
      getMachineToken: () => request(transport, "device:getMachineToken"),
    },
    asset: createAssetApi(transport),
    auth: createAuthApi(transport),
    defaultBrowser: {
      isDefault: () => request(transport, "defaultBrowser:isDefault"),
      requestDefault: () => request(transport, "defaultBrowser:requestDefault"),
    },
    service: { isOwn: () => request(transport, "service:isOwn") },
    daemon: { getStatus: () => request(transport, "daemon:getStatus") },
    windowOps: {
      newWindow: () => transport.message("window:newWindow"),
      closeFocused: () => transport.message("window:closeFocused"),
    },
  };
}

export function createAuthApi(transport: BridgeTransport): Required<AuthBridge> {
  return {
    getGoogleIdToken: (visit) => request(transport, "auth:googleIdToken", visit),
    getAppleIdToken: (visit) => request(transport, "auth:appleIdToken", visit),
    cancel: () => transport.message("auth:cancel"),
  };
}

export function createAssetApi(transport: BridgeTransport): Required<ShellBridge>["asset"] {
  return {
    read: (id) => request(transport, "asset:read", { id }),
    writeRemote: (id, url, headers, colorScheme) =>
      request(transport, "asset:writeRemote", { id, url, headers, colorScheme }),
    delete: (id) => request(transport, "asset:delete", { id }),
  };
}
