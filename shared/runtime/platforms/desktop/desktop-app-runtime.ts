import { t } from "@lingui/core/macro";
import { reaction } from "mobx";
import { APP_ENV } from "../../../build-settings/build-settings.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { ShellBridge } from "../../../types/shell-bridge.ts";
import type { Losses, PrintedSite } from "../../../types/shell-dialogs.ts";
import { exactServiceUrl } from "../../../url/own-addresses.ts";
import { schemeUrl } from "../../../url/scheme-url.ts";
import { DesktopBrowserStore } from "../../browser/pages/desktop-browser-store.ts";
import { tabAwaitingField } from "../../browser/tab/tab-awaiting-field.ts";
import { webPageStores } from "../../browser/web-page-stores.ts";
import { DesktopComputer } from "../../computers/device/desktop-computer.ts";
import { DesktopLiveSessionStore } from "../../computers/live-session/desktop-live-session-store.ts";
import { DesktopTerminalStore } from "../../computers/terminal/desktop-terminal-store.ts";
import { DesktopUpdatesStore } from "../../computers/updates/desktop-updates-store.ts";
import { DesktopAmbientStore } from "../../conversation/ambient/desktop-ambient-store.ts";
import { DesktopToolExecutor } from "../../conversation/tool-calls/desktop-tool-executor.ts";
import { KeyRelay, type RelayedPage } from "../../ground/overlay/key-relay.ts";
import { FocusReporter } from "../../ground/page/focus-reporter.ts";
import { safeLocalStorage } from "../../ground/storage/page-storage.ts";
import {
  cleanupWindowStorageKeys,
  moveUserKeys,
  scopeStorageKeys,
  windowPrefix,
} from "../../ground/storage/window-storage.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { CachedAsset, ConfirmOptions } from "../../platform-hooks.ts";
import type { StoreFactories } from "../../runtime-stores.ts";
import { DesktopAccounts } from "../../session/accounts/desktop-accounts.ts";
import { suspendNativeViews } from "../../workspace/frame/native-views.ts";
import { MemoryPressureStore } from "../../workspace/tabs/lifecycle/memory-pressure-store.ts";
import { DesktopTabsService } from "../../workspace/tabs/switcher/desktop-tabs-service.ts";
import { DesktopWindowsStore } from "../../workspace/windows/desktop-windows-store.ts";
import { type PageModules, PageRuntime } from "../page-runtime.ts";
import { pushContextMenuLabels } from "./context-menu-labels.ts";
import { wireDebugGlobal } from "./debug-global.ts";
import { DesktopRuntimeUtils } from "./desktop-runtime-utils.ts";
import { savePdf } from "./save-pdf.ts";
import { installTabDragHandlers } from "./tab-drag-handlers.ts";
import { tellOfDownload } from "./tell-of-download.ts";

/** The layers of keys that belong to panels. */
const panelLayers = ["panels", "command-palette", "shortcut-panel"];

/** The runtime of a page in the desktop program. It reaches the shell only through the page's bridge. */
export class DesktopAppRuntime extends PageRuntime {
  override readonly utils = new DesktopRuntimeUtils(this);
  override readonly windowId = bridge().window?.id ?? "";
  override readonly platform = "desktop";
  override readonly canBrowse = browserBridge() !== null;
  override readonly canControlLocalComputer = true;
  override readonly appViews = bridge().app ?? null;
  override readonly isLocalMountAvailable = window.tovane !== undefined;
  override readonly defaultBrowserAvailable = bridge().defaultBrowser !== undefined;

  constructor(modules: PageModules, stores: Partial<StoreFactories> = {}) {
    const { id: windowId, tabsFrom } = bridge().window ?? {};
    const prefix = windowId && windowPrefix(APP_ENV, windowId);
    const storage = prefix ? scopeStorageKeys(prefix, safeLocalStorage) : safeLocalStorage;
    if (prefix && tabsFrom) {
      const lastPrefix = windowPrefix(APP_ENV, tabsFrom.windowId);
      moveUserKeys(safeLocalStorage, tabsFrom.userId, lastPrefix, prefix);
    }
    super(
      modules,
      {
        accounts: () => new DesktopAccounts(),
        computer: (runtime) => new DesktopComputer(runtime),
        terminal: (runtime) => new DesktopTerminalStore(runtime),
        liveSession: (runtime) => new DesktopLiveSessionStore(runtime),
        updates: (runtime) => new DesktopUpdatesStore(runtime),
        toolExecutor: (runtime) => new DesktopToolExecutor(runtime),
        windows: (runtime) => new DesktopWindowsStore(runtime),
        ambient: (runtime) => new DesktopAmbientStore(runtime),
        memoryPressure: () => new MemoryPressureStore(bridge().memory),
        ...tabsService(),
        ...browserStores(),
        ...stores,
      },
      { storage, daemonLaunched: bridge().daemonLaunched === true },
    );
  }

  override relayKeys(page: Omit<RelayedPage, "isReady">): KeyRelay | null {
    const typedKeys = bridge().overlay?.typedKeys;
    const isReady = () => !tabAwaitingField(this);
    return typedKeys ? new KeyRelay(typedKeys, { ...page, isReady }) : null;
  }

  /** While a web page has the keyboard, only the shell knows whether the window has it. */
  override async awayMs(): Promise<number> {
    return (await bridge().window?.getAwayMs?.()) ?? 0;
  }

  override async confirm(options: ConfirmOptions): Promise<boolean> {
    return (await this.choose(options)) === "confirm";
  }

  override async chooseLocalFolder(): Promise<string | null> {
    const chosen = await bridge().dialog?.openDirectory?.();
    if (chosen?.success) return chosen.path;
    if (chosen?.error) this.toast.error(chosen.error);
    return null;
  }

  override async revealLocalFolder(path: string): Promise<void> {
    const opened = await bridge().shell?.openPath?.(path);
    if (opened && !opened.success) this.toast.error(opened.error);
  }

  override async detectBrowsers(): Promise<string[]> {
    return (await bridge().shell?.detectBrowsers?.()) ?? [];
  }

  override async openPairingPage(token: string, browserName: string): Promise<string | null> {
    const { baseUrl: serverUrl } = this.api;
    const pairing = { token, serverUrl, spaceName: "", browserName };
    const opened = await bridge().shell?.pairExtension?.(pairing);
    if (!opened) return super.openPairingPage(token, browserName);
    return opened.success ? null : opened.error || t`Failed to open browser`;
  }

  override exportHtmlToPdf(html: string, fileName: string, site?: PrintedSite) {
    const exporter = bridge().export;
    if (!exporter) super.exportHtmlToPdf(html, fileName, site);
    else if (html) void savePdf(exporter, { html, fileName, site }, this.toast);
  }

  override async readCachedAsset(id: string): Promise<string | null> {
    return assets().read(id);
  }

  override async cacheRemoteAsset(id: string, url: string): Promise<CachedAsset | null> {
    const [address, headers] = this.isApiUrl(url)
      ? [exactServiceUrl(url), this.apiRequestHeaders()]
      : [url, {}];
    return assets().writeRemote(id, address, headers, this.theme.effectiveMode);
  }

  override async deleteCachedAsset(id: string): Promise<void> {
    await assets().delete(id);
  }

  override registerAppIdentityToken(key: string, token: string, ttlMs: number) {
    void apps("setIdentityToken")?.setIdentityToken(key, token, Date.now() + ttlMs);
  }

  override clearAppIdentityToken(key?: string) {
    void apps("clearIdentityToken")?.clearIdentityToken(key);
  }

  override async defaultBrowserIsDefault(): Promise<boolean> {
    return bridge().defaultBrowser?.isDefault() ?? false;
  }

  override async defaultBrowserRequestDefault(): Promise<boolean> {
    return bridge().defaultBrowser?.requestDefault() ?? false;
  }

  /** An older shell tells only some of them. */
  override async listLosses(userId?: string): Promise<Losses> {
    return { ...(await super.listLosses(userId)), ...(await bridge().quit?.listLosses(userId)) };
  }

  override async registerLocalMount(containerId: string, path: string): Promise<void> {
    await bridge().mount?.registerRoot(containerId, path);
  }

  override async clearLocalMount(containerId: string): Promise<void> {
    await bridge().mount?.clearRoot(containerId);
  }

  /** A new address each time, so that a player takes the file as it is now. */
  override buildLocalMediaUrl(path: string, mimeType: string): string {
    const base64 = btoa(String.fromCharCode(...new TextEncoder().encode(path)));
    const name = base64.replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");
    const query = new URLSearchParams({ mime: mimeType, t: crypto.randomUUID() });
    return schemeUrl("tovane-local", "media", `${name}?${query}`);
  }

  protected override async start(): Promise<void> {
    wireDebugGlobal(this);
    // The next start makes up for a sweep that fails.
    this.cleanOrphanedKeys().catch(() => {});
    await super.start();
    if (this.canBrowse) this.passwordFill.bindVisibilityLock(onPageHidden);
    this.disposers.add(
      this.tellMenuOfSignIn(),
      this.uncoverPanels(),
      pushContextMenuLabels(this.locale),
      this.reportFocus(),
      this.followLosses(),
      installTabDragHandlers(this),
      bridge().window?.onDownload?.((report) => tellOfDownload(report, this.toast)) ?? null,
      bridge().onOpenFromOS?.(({ url, ...origin }) =>
        this.urlIntake.captureLaunchUrl(url, origin),
      ) ?? null,
    );
  }

  /** Those of windows that can't be opened any more. */
  private async cleanOrphanedKeys(): Promise<void> {
    const windows = await bridge().window?.list?.();
    if (!windows) return;
    cleanupWindowStorageKeys(new Set([this.windowId, ...windows.map(({ id }) => id)]));
  }

  private reportFocus(): Disposer | null {
    const { focus } = bridge();
    return focus ? new FocusReporter(this, focus).start() : null;
  }

  /** Each try that fails is a new loss: while no line to the service stands, its port can be taken at any time. */
  private followLosses(): Disposer {
    const { auth, server, session, syncStatus } = this;
    const isBack = async () =>
      (await bridge()
        .service?.isOwn()
        .catch(() => false)) ?? true;
    return reaction(
      () => [syncStatus.connected, syncStatus.downloadError, server.consecutiveFailures] as const,
      async ([isConnected, _, failures]) => {
        if (isConnected && failures === 0) return;
        const isFound = await auth.awaitService(isBack);
        if (isFound && session.user && syncStatus.isPausing) syncStatus.retryConnection();
      },
    );
  }

  /** What floats in this page itself lies below the views of apps. The shell draws panels above them. */
  private uncoverPanels(): Disposer {
    return reaction(
      () => this.shortcut.layerStack.some(({ id }) => !panelLayers.includes(id)),
      (isCovered) => suspendNativeViews("shell-modal", isCovered, { muteAudio: false }),
    );
  }

  private tellMenuOfSignIn(): Disposer {
    return reaction(
      () => this.session.isLoggedInAsUser,
      (isLoggedIn) => bridge().menu?.setLoggedIn?.(isLoggedIn),
      { fireImmediately: true },
    );
  }
}

/** Null where the shell has no engine. */
function browserBridge(): BrowserBridge | null {
  const { browser } = bridge();
  return browser?.engineInvoke ? (browser as BrowserBridge) : null;
}

/** Without pictures where the shell takes none. */
function tabsService(): Partial<StoreFactories> {
  const { snapshots } = bridge();
  return snapshots ? { tabs: (runtime) => new DesktopTabsService(runtime, snapshots) } : {};
}

function browserStores(): Partial<StoreFactories> {
  const browser = browserBridge();
  if (!browser) return {};
  const getDeviceId = async () => (await bridge().device?.getId()) ?? null;
  const pages = { ...browser, ...bridge().tabLifecycle, ...bridge().tabSignals };
  const listIds = async () => {
    const windows = (await bridge().window?.list?.()) ?? [];
    return windows.flatMap(({ id, isClosed }) => (isClosed ? [] : id));
  };
  const ownWindow = { id: bridge().window?.id ?? "", listIds };
  return {
    ...webPageStores,
    browser: (runtime) => new DesktopBrowserStore(runtime, pages, ownWindow, getDeviceId),
  };
}

function onPageHidden(listener: () => void): Disposer {
  const onChange = () => document.visibilityState === "hidden" && listener();
  document.addEventListener("visibilitychange", onChange);
  return () => document.removeEventListener("visibilitychange", onChange);
}

function bridge(): ShellBridge {
  return window.tovane ?? {};
}

function assets(): NonNullable<ShellBridge["asset"]> {
  const { asset } = bridge();
  if (!asset) throw new Error("The desktop asset cache needs the shell's asset bridge");
  return asset;
}

function apps(call: keyof NonNullable<ShellBridge["apps"]>): ShellBridge["apps"] {
  const family = bridge().apps;
  if (!family) console.error(`[app-identity] the shell's bridge has no apps.${call}`);
  return family;
}
