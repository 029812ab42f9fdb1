/*
 * Builds the browser and site info parts of the bridge, which keep no state and only tie members
 * to channels. Three ways lead over the transport: a request returns a promise of the answer, a
 * message goes out without one, and a subscription returns the function that ends it. The helpers
 * on and ask make the members that pass one value through unchanged. Those written out take no
 * argument, pack theirs into an object, or send a message.
 */
import type { BridgeTransport } from "#platform/desktop/contract.ts";
import type { BrowserBridge, SiteInfoBridge } from "#shared/types/browser-bridge.ts";
import type { ShellBridge } from "#shared/types/shell-bridge.ts";
import { request, subscribe } from "./calls.ts";

/**
 * The result has to fit both types at once, so a required member added to either must get its
 * channel here before this compiles.
 */
export function createBrowserApi(
  transport: BridgeTransport,
): ShellBridge["browser"] & BrowserBridge {
  // The channel is fixed when the object is built, and the payload's type follows from the
  // member's declaration. Each later call subscribes with a new handler, so a listener given twice
  // needs both of its returned functions called before it is quiet.
  const on =
    (channel: string) =>
    <Payload>(listener: (payload: Payload) => void) =>
      subscribe(transport, channel, listener);
  // Passes on exactly one value. A second argument would be dropped without an error, so a member
  // with several has to be written out, as setPermission is.
  const ask =
    <Request, Answer>(channel: string) =>
    (options: Request) =>
      request<Answer>(transport, channel, options);

  return {
    // The method's name travels inside the payload, so one channel carries all engine calls and a
    // new method needs no new member. productInvoke does the same on a channel of its own.
    engineInvoke: (method, params) => request(transport, "browser:engine", { method, params }),
    productInvoke: (method, params) => request(transport, "browser:product", { method, params }),
    // As a message this gives the caller nothing to wait for, and no word of a failure.
    setActiveViewSuspended: (options) =>
      transport.message("browser:setActiveViewSuspended", options),
    notifyBootOverlayShown: () => transport.message("browser:boot-overlay-shown"),

    setBounds: ask("browser:setBounds"),
    runEditAction: ask("browser:runEditAction"),
    routeTabKey: ask("browser:routeTabKey"),
    setAudioMuted: ask("browser:setAudioMuted"),
    openDevTools: ask("browser:openDevTools"),
    setListKeys: ask("browser:setListKeys"),
    setOffers: (offers) => transport.message("browser:setOffers", offers),
    // The arrow function takes no argument, so whatever a caller hands over, such as a click
    // event, stays out of the request. The other members without parameters work alike.
    getOffers: () => request(transport, "browser:getOffers"),
    setZoom: ask("browser:setZoom"),
    getZoom: ask("browser:getZoom"),
    executeFind: ask("findbar:executeFind"),
    stopFind: ask("findbar:stopFind"),
    // The void operator lets go of the promise: the caller gets undefined at once and cannot tell
    // when the poll is done.
    requestMemoryPoll: () => void request(transport, "browser:requestMemoryPoll"),
    moveTabToWindow: ask("browser:moveTabToWindow"),
    adblockFetchLists: ask("adblock:fetchLists"),
    adblockFetchResources: () => request(transport, "adblock:fetchResources"),
    adblockRulesArtifactId: () => request(transport, "adblock:rulesArtifactId"),
    adblockUpdateEngine: ask("adblock:updateEngine"),
    adblockUpdateSettings: ask("adblock:updateSettings"),

    installChromeExtension: ask("browser:installChromeExtension"),
    materializeExtensionBundle: ask("browser:materializeExtensionBundle"),
    syncExtensions: ask("browser:syncExtensions"),
    deactivatePartition: ask("browser:deactivatePartition"),
    toggleExtensionPopup: ask("browser:toggleExtensionPopup"),
    showExtensionActionContextMenu: ask("browser:showExtensionActionContextMenu"),
    resetExtensionData: ask("browser:resetExtensionData"),
    uninstallExtension: ask("browser:uninstallExtension"),
    resolveExtensionipcClientRequest: ask("browser:resolveExtensionipcClientRequest"),
    fireChromeEventAll: ask("browser:fireChromeEventAll"),
    omnibox: {
      start: ask("browser:omniboxInputStarted"),
      change: ask("browser:omniboxInputChanged"),
      // Unlike start and change, which return promises, enter and cancel leave the caller nothing
      // to await.
      enter: (input) => transport.message("browser:omniboxInputEntered", input),
      cancel: (input) => transport.message("browser:omniboxInputCancelled", input),
    },
    fireExtensionCommand: (command) => transport.message("browser:extension-fire-command", command),
    setRestingTabs: (tabs) => transport.message("browser:setRestingTabs", tabs),
    sidePanel: {
      // In this group list is the one call that is answered. The four messages below tell the
      // caller nothing about their outcome.
      list: () => request(transport, "browser:sidePanelList"),
      onChanged: on("browser:onSidePanelsChanged"),
      setBounds: (place) => transport.message("browser:sidePanelSetBounds", place),
      setVisible: (state) => transport.message("browser:sidePanelSetVisible", state),
      focus: (panel) => transport.message("browser:sidePanelFocus", panel),
      close: (panel) => transport.message("browser:sidePanelClose", panel),
    },

    listDownloads: () => request(transport, "browser:listDownloads"),
    takeDownloadPlaces: ask("browser:takeDownloadPlaces"),
    cancelDownload: ask("browser:cancelDownload"),
    saveDownloadToDevice: ask("browser:saveDownloadToDevice"),
    saveDownloadToDrive: ask("browser:saveDownloadToDrive"),
    readDownloadFile: ask("browser:readDownloadFile"),
    openDownloadFile: ask("browser:openDownloadFile"),
    revealDownloadFile: ask("browser:revealDownloadFile"),
    openDownloadsFolder: () => request(transport, "browser:openDownloadsFolder"),
    cleanupDownloads: () => request(transport, "browser:cleanupDownloads"),

    onAdblockBlocked: on("adblock:blocked"),
    onDownloadStarted: on("browser:onDownloadStarted"),
    onDownloadProgress: on("browser:onDownloadProgress"),
    onDownloadDone: on("browser:onDownloadDone"),
    onExtensionActionMenuAction: on("browser:onExtensionActionMenuAction"),
    onExtensionLooksChanged: on("browser:onExtensionLooksChanged"),
    onExtensionInstallRequested: on("browser:onExtensionInstallRequested"),
    onExtensionipcClientRequest: on("browser:onExtensionipcClientRequest"),
    onFindResult: on("findbar:onResult"),
    onNavigated: on("browser:onNavigated"),
    onLoadingChanged: on("browser:onLoadingChanged"),
    onLoadFailed: on("browser:onLoadFailed"),
    onTitleChanged: on("browser:onTitleChanged"),
    onFaviconChanged: on("browser:onFaviconChanged"),
    onThemeChanged: on("browser:onThemeChanged"),
    onRendererCrashed: on("browser:onRendererCrashed"),
    onHangingChanged: on("browser:onHangingChanged"),
    onAudioStateChanged: on("browser:onAudioStateChanged"),
    onViewFocused: on("browser:onViewFocused"),
    onPageFocused: on("browser:onPageFocused"),
    onHtmlFullScreen: on("browser:onHtmlFullScreen"),
    onListKey: on("browser:onListKey"),
    onTabMessage: on("browser:onTabMessage"),
    onMemoryStats: on("browser:onMemoryStats"),
    onNewTabRequested: on("browser:onNewTabRequested"),
    onTabOffered: on("browser:onTabOffered"),
    onCloseRequested: on("browser:onCloseRequested"),
    onTabDetached: on("browser:tabDetached"),
    onTabAttached: on("browser:tabAttached"),
  };
}

/**
 * No tab is remembered between calls, so each one names its own. The arguments are packed under
 * their parameter names: renaming a parameter here also renames the key that is sent.
 */
export function createSiteInfoApi(transport: BridgeTransport): SiteInfoBridge {
  return {
    getInfo: (tabId) => request(transport, "siteInfo:getInfo", { tabId }),
    clearSiteData: (tabId) => request(transport, "siteInfo:clearSiteData", { tabId }),
    // For tab 7 and example.com the payload is { tabId: 7, domain: "example.com" }.
    deleteDomainCookies: (tabId, domain) =>
      request(transport, "siteInfo:deleteDomainCookies", { tabId, domain }),
    setPermission: (tabId, permission, value) =>
      request(transport, "siteInfo:setPermission", { tabId, permission, value }),
  };
}
