import { t } from "@lingui/core/macro";
import { DOWNLOAD_URL } from "../build-settings/public-addresses.ts";
import type { EffectiveTheme } from "../theme/theme-mode.ts";
import type { AppViewsBridge } from "../types/app-view.ts";
import { type Losses, noLosses, type PrintedSite } from "../types/shell-dialogs.ts";
import type { KeyRelay, RelayedPage } from "./ground/overlay/key-relay.ts";
import type { DeviceLocation } from "./ground/page/device-location.ts";
import { RuntimeUtils } from "./ground/page/runtime-utils.ts";
import { namesOfUnstoredWork } from "./ground/page/unstored-work.ts";
import type { Disposer } from "./ground/stores/disposers.ts";
import type { RuntimeStores } from "./runtime-stores.ts";

export type PlatformKind = "web" | "desktop" | "mobile";

export interface ConfirmOptions {
  title: string;
  description: string;
  confirmLabel?: string;
  danger?: boolean;
}

export interface ChoiceOptions extends ConfirmOptions {
  /** A third answer, which Enter gives. It may lose nothing. */
  secondaryLabel?: string;
  /** So long it can't be agreed to: the user may be pressing something else. */
  holdSeconds?: number;
}

export type Choice = "confirm" | "secondary" | "cancel";

export interface CachedAsset {
  uri: string;
  contentType: string | null;
}

/** Carries the types of the stores; the runtime's constructor fills them in from a list. */
const StoreHolder = class {} as new () => RuntimeStores;

/**
 * What shared code asks of the platform. The answers here are those of a platform that offers
 * nothing; the runtime of a platform overrides what it can do.
 */
export class PlatformHooks extends StoreHolder {
  utils = new RuntimeUtils();

  readonly platform: PlatformKind = "web";
  readonly singleTab: boolean = false;
  /** Whether the embedded browser is offered. */
  readonly canBrowse: boolean = true;
  readonly hasSignedOutShell: boolean = true;
  readonly suggestionsEnabled: boolean = false;
  readonly webSuggestEnabled: boolean = true;
  readonly canControlLocalComputer: boolean = false;
  /** Where the pages of apps lie in views of their own. */
  readonly appViews: AppViewsBridge | null = null;
  readonly onboardingAsksForChatApp: boolean = true;
  readonly defaultBrowserAvailable: boolean = false;
  readonly isLocalMountAvailable: boolean = false;

  /** Whether somebody is at the page, who so reads what it shows. Observable. */
  get isAttended(): boolean {
    return true;
  }

  /** How long the user has been in another window or program. 0 where the platform does not tell. */
  async awayMs(): Promise<number> {
    return 0;
  }

  canOpenTab(type: string): boolean {
    return this.canBrowse || !type.startsWith("browser");
  }

  /** Takes along what is typed while the keyboard goes to a page beside this one. Null where all is in one page. */
  relayKeys(_page: Omit<RelayedPage, "isReady">): KeyRelay | null {
    return null;
  }

  /** What is typed into this page and not stored yet, such as a secret. The shell asks for it, too. */
  get unstoredWork(): string[] {
    return namesOfUnstoredWork();
  }

  /** What would end in this window if another account took it over, or in all windows of a user who logs out. */
  async listLosses(_userId?: string): Promise<Losses> {
    const uploads = this.drive.tree?.uploads.names ?? [];
    return { ...noLosses, typedPages: this.unstoredWork, uploads };
  }

  /** Runs after a sign-out. */
  afterLogOut() {}

  openDownloadApp(_kind?: string) {
    this.utils.openUrl(DOWNLOAD_URL);
  }

  /** The user chooses a folder of this device; null for none. */
  async chooseLocalFolder(): Promise<string | null> {
    return null;
  }

  /** Shows a folder of this device in the system's file manager. */
  async revealLocalFolder(_path: string): Promise<void> {}

  /** The user's own browsers that could be chosen, by name. */
  async detectBrowsers(): Promise<string[]> {
    return [];
  }

  /** Opens the page on which a browser is paired with a computer. Answers why it did not open, else null. */
  async openPairingPage(token: string, _browserName: string): Promise<string | null> {
    const query = new URLSearchParams({ token });
    const page = `${this.api.baseUrl}/extension-pair?${query}`;
    return this.utils.openSystemBrowser(page) ? null : t`Failed to open browser`;
  }

  detectDeviceLocale(): string | null {
    return null;
  }

  detectColorScheme(): EffectiveTheme {
    return "dark";
  }

  addColorSchemeListener(_listener: (scheme: EffectiveTheme) => void): Disposer {
    return () => {};
  }

  async fetchDeviceLocation(): Promise<DeviceLocation | null> {
    return null;
  }

  /** Runs the callback before the next paint. */
  scheduleFrame(callback: () => void) {
    setTimeout(callback, 0);
  }

  /** Null where the platform does not tell. */
  onBecameVisible(_listener: () => void): Disposer | null {
    return null;
  }

  /** The window has come to the front. Null where the platform does not tell. */
  onFocused(_listener: () => void): Disposer | null {
    return null;
  }

  addVisibilityListener(listener: () => void): Disposer | null {
    return this.onBecameVisible(listener);
  }

  addNetworkListener?(onOffline: () => void, onOnline: () => void): Disposer;

  onActiveTabChanged?(): void;

  focusPaneInput(_paneId: string) {}

  createLiveSessionSocket(url: string): WebSocket {
    return new WebSocket(url);
  }

  shareText(_text: string) {}

  /** Saves text, or what a URL holds, as a file of the user's. */
  downloadFile(_fileName: string, _data: string, _contentType?: string) {}

  exportHtmlToPdf(_html: string, _fileName: string, _site?: PrintedSite) {}

  async confirm(_options: ConfirmOptions): Promise<boolean> {
    return true;
  }

  async choose(_options: ChoiceOptions): Promise<Choice> {
    return "cancel";
  }

  async prompt(_title: string, _message?: string, _defaultValue?: string): Promise<string | null> {
    return null;
  }

  async readCachedAsset(_id: string): Promise<string | null> {
    return null;
  }

  async writeCachedAsset(_id: string, _blob: Blob, _contentType: string): Promise<string | null> {
    return null;
  }

  async cacheRemoteAsset(_id: string, _url: string): Promise<CachedAsset | null> {
    return null;
  }

  async deleteCachedAsset(_id: string): Promise<void> {}

  releaseCachedAssetUri(_uri: string) {}

  registerAppIdentityToken(_key: string, _token: string, _ttlMs: number) {}

  /** Without a key every token goes. */
  clearAppIdentityToken(_key?: string) {}

  async defaultBrowserIsDefault(): Promise<boolean> {
    return false;
  }

  async defaultBrowserRequestDefault(): Promise<boolean> {
    return false;
  }

  /** Documents of this folder of the device can be shown from now on. */
  async registerLocalMount(_containerId: string, _path: string): Promise<void> {}

  async clearLocalMount(_containerId: string): Promise<void> {}

  buildLocalMediaUrl(_path: string, _mimeType: string): string | null {
    return null;
  }
}
