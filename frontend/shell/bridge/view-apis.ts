import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import type { TypedKeysBridge } from "#shared/types/typed-keys.ts";
import { request, subscribe } from "./calls.ts";

export function createViewApis(transport: BridgeTransport): ShellBridge {
  return {
    overlay: {
      openPanel: (spec) => request(transport, "overlay:openPanel", spec),
      updatePanel: (patch) => request(transport, "overlay:updatePanel", patch),
      closePanel: (panelId, reason) =>
        request(transport, "overlay:closePanel", { panelId, reason }),
      closeAll: (reason) => request(transport, "overlay:closeAll", { reason }),
      onEvent: (listener) => subscribe(transport, "overlay:event", listener),
      typedKeys: createTypedKeysApi(transport),
      prepare: () => transport.message("overlay:prepare"),
    },
    app: {
      createView: (options) => request(transport, "app:createView", options),
      destroyView: (options) => request(transport, "app:destroyView", options),
      showView: (options) => request(transport, "app:showView", options),
      hideView: (options) => request(transport, "app:hideView", options),
      setActiveViewSuspended: (options) => transport.message("app:setActiveViewSuspended", options),
      resize: (options) => request(transport, "app:resize", options),
      loadURL: (options) => request(transport, "app:loadURL", options),
      setName: (options) => request(transport, "app:setName", options),
      reload: (options) => request(transport, "app:reload", options),
      stop: (options) => request(transport, "app:stop", options),
      goBack: (options) => request(transport, "app:goBack", options),
      goForward: (options) => request(transport, "app:goForward", options),
      openDevTools: (options) => request(transport, "app:openDevTools", options),
      asksBeforeLeaving: (options) => request(transport, "app:asksBeforeLeaving", options),
      readPage: (options) => request(transport, "app:readPage", options),
      takeOverPage: (options) => request(transport, "app:takeOverPage", options),
      requestServiceWorkerUpdate: (options) =>
        request(transport, "app:requestServiceWorkerUpdate", options),
      onEvent: (callback) => subscribe(transport, "app:viewEvent", callback),
    },
    memory: { sample: () => request(transport, "memory:sample") },
    snapshots: {
      captureBrowserTab: (tabId, coversSecrets) =>
        request(transport, "snapshot:captureBrowserTab", { tabId, coversSecrets }),
      captureAppTab: (tabId, coversSecrets) =>
        request(transport, "snapshot:captureAppTab", { tabId, coversSecrets }),
      captureShell: (rect = null) => request(transport, "snapshot:captureShell", rect),
    },
    tabLifecycle: {
      freeze: (tabId) => request(transport, "tab:freeze", tabId),
      unfreeze: (tabId) => request(transport, "tab:unfreeze", tabId),
      cover: (tabId, isCovered) => request(transport, "tab:cover", { tabId, isCovered }),
    },
    tabSignals: { sample: (tabId) => request(transport, "tab:nativeSignals", tabId) },
    debug: {
      listViews: () => request(transport, "debug:listViews"),
      captureView: (tabId) => request(transport, "debug:captureView", tabId),
      childViewStack: () => request(transport, "debug:childViewStack"),
      appIdentityForUrl: (url) => request(transport, "debug:appIdentityForUrl", url),
      createWindow: () => request(transport, "debug:createWindow"),
    },
  };
}

export function createTypedKeysApi(transport: BridgeTransport): TypedKeysBridge {
  return {
    keep: (key, isBack) => transport.message("keys:keep", { key, isBack }),
    ask: (isReady) => transport.message("keys:ask", isReady),
    settle: (isSettled) => transport.message("keys:settle", isSettled),
    drop: () => transport.message("keys:drop"),
    press: (isInField) => transport.message("keys:press", isInField),
    leave: () => transport.message("keys:leave"),
  };
}
