import type { BridgeTransport } from "#platform/desktop/contract.ts";
import { recordOf } from "#shared/json.ts";
import type { AccountsBridge } from "#shared/types/accounts.ts";
import type { HostWindow, ShellBridge } from "#shared/types/shell-bridge.ts";
import type { TabsBridge } from "#shared/types/tab-drag.ts";
import type { TabsFrom } from "#shared/types/windows.ts";
import { request, subscribe, subscribeSignal } from "./calls.ts";

/** What the shell has answered before any script of the page ran. */
export interface InitialValues {
  windowId: string;
  appearance: ShellBridge["windowAppearance"];
  spaceId: string | null;
  tabsFrom: TabsFrom | null;
}

export function createWindowApi(
  transport: BridgeTransport,
  initial: InitialValues,
  close: () => void,
): ShellBridge {
  return {
    accounts: accountsFamily(transport),
    apps: {
      setIdentityToken: (installId, token, expiresAtMs) =>
        request(transport, "apps:setIdentityToken", { installId, token, expiresAtMs }),
      clearIdentityToken: (installId) =>
        request(transport, "apps:clearIdentityToken", { installId: installId ?? null }),
    },
    window: windowFamily(transport, initial, close),
    tabs: tabsFamily(transport),
  };
}

function accountsFamily(transport: BridgeTransport): Required<AccountsBridge> {
  return {
    list: () => request(transport, "accounts:list"),
    add: (account, token) => request(transport, "accounts:add", { account, token }),
    remove: (userId) => request(transport, "accounts:remove", { userId }),
    clearToken: (userId) => request(transport, "accounts:clearToken", { userId }),
    removeAndWipe: (userId) => request(transport, "accounts:removeAndWipe", { userId }),
    getToken: (userId) => request(transport, "accounts:getToken", { userId }),
    updateSpaces: (userId, spaces) =>
      request(transport, "accounts:updateSpaces", { userId, spaces }),
    loadComputerSpacesCache: () => request(transport, "accounts:loadComputerSpacesCache"),
    updateComputerSpacesCache: (cache) =>
      request(transport, "accounts:updateComputerSpacesCache", { cache }),
    attachUserToWindow: (userId) => request(transport, "accounts:attachUserToWindow", { userId }),
    getUserForWindow: () => request(transport, "accounts:getUserForWindow"),
    countLiveWindowsForUser: (userId, excludeWindowId) =>
      request(transport, "accounts:countLiveWindowsForUser", { userId, excludeWindowId }),
    clearUserPartition: (userId) => request(transport, "session:clearUserPartition", { userId }),
    onChanged: (callback) => subscribeSignal(transport, "accounts:changed", callback),
  };
}

function windowFamily(
  transport: BridgeTransport,
  initial: InitialValues,
  close: () => void,
): Required<HostWindow> {
  return {
    id: initial.windowId,
    initialSpaceId: initial.spaceId || null,
    tabsFrom: initial.tabsFrom,
    getId: () => request(transport, "window:getId"),
    getAwayMs: () => request(transport, "window:getAwayMs"),
    setCurrentSpace: (spaceId) =>
      transport.message("window:setCurrentSpace", { spaceId: spaceId ?? null }),
    create: (options) => request(transport, "window:create", options),
    list: () => request(transport, "window:list"),
    setTitle: (title) => request(transport, "window:setTitle", { title }),
    minimize: () => request(transport, "window:minimize"),
    toggleFullScreen: () => request(transport, "window:toggleFullScreen"),
    toggleMaximize: () => request(transport, "window:toggleMaximize"),
    close,
    titleBarDoubleClick: () => request(transport, "window:titleBarDoubleClick"),
    onFullScreenChange: (callback) => subscribe(transport, "window:fullscreen", callback),
    onMaximizedChange: (callback) => subscribe(transport, "window:maximized", callback),
    onEdgePeek: (callback) =>
      subscribe(transport, "window:edgePeek", callback, (_, peek) => !!recordOf(peek).entering),
    onDownload: (callback) => subscribe(transport, "window:download", callback),
    notifySnapshot: (snapshot) => transport.message("window:notifySnapshot", snapshot),
    getRecentlyClosed: () => request(transport, "window:getRecentlyClosed"),
    forgetClosed: (userId) => request(transport, "window:forgetClosed", userId),
    restoreClosed: (sessionId) =>
      request(transport, "window:restoreClosed", { sessionId: sessionId ?? null }),
    onClosed: (callback) => subscribe(transport, "window:onClosed", callback),
    onClosedConsumed: (callback) => subscribe(transport, "window:onClosedConsumed", callback),
  };
}

function tabsFamily(transport: BridgeTransport): TabsBridge {
  return {
    startDrag: (options) => request(transport, "tab:startDrag", options),
    detachDrag: (options) => request(transport, "tab:detachDrag", options),
    moveDrag: (point) => transport.message("tab:moveDrag", point),
    endDrag: (options) => request(transport, "tab:endDrag", options),
    setDragTarget: (options) => request(transport, "tab:setDragTarget", options),
    flushPendingAttached: () => request(transport, "tab:flushPendingAttached"),
    ackPendingAttached: (options) => request(transport, "tab:ackPendingAttached", options),
    cancelDrag: () => request(transport, "tab:cancelDrag"),
    onDragHover: (callback) => subscribe(transport, "tab:dragHover", callback),
    onDragLeave: (callback) => subscribe(transport, "tab:dragLeave", callback),
    onGenericDetached: (callback) => subscribe(transport, "tab:genericDetached", callback),
    onGenericAttached: (callback) => subscribe(transport, "tab:genericAttached", callback),
    onTearOffEnded: (callback) => subscribeSignal(transport, "tab:tearOffEnded", callback),
  };
}
