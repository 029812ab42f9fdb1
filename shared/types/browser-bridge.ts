import type { DownloadsBridge } from "./browser-downloads.ts";
import type {
  AdblockSettings,
  EngineEventPayloads,
  FindResult,
  SiteInfoRecord,
  SitePermission,
  TabMessage,
} from "./browser-engine.ts";
import type { ExtensionsBridge } from "./extension-bridge.ts";
import type { PanelRect } from "./overlay.ts";
import type { TabLuggage } from "./tab-drag.ts";

/** The web pages of the window's tabs, each by the id of its page. */
export interface BrowserBridge extends DownloadsBridge, ExtensionsBridge {
  /** Runs a procedure whose name begins with "browser.engine." or "browser.product.". */
  engineInvoke(method: string, params?: object): Promise<unknown>;
  productInvoke(method: string, params?: object): Promise<unknown>;
  setBounds(request: { tabId: string; bounds: PanelRect }): Promise<void>;
  runEditAction(request: { tabId: string; action: string }): Promise<void>;
  routeTabKey(request: { tabId: string; shift: boolean }): Promise<void>;
  setAudioMuted(request: { tabId: string; muted: boolean }): Promise<void>;
  openDevTools(request: { tabId: string }): Promise<void>;
  /** While it is on, arrows, Enter and Escape are not for the page: `onListKey` tells of them. */
  setListKeys(request: { tabId: string; isOn: boolean }): Promise<void>;
  setZoom(request: { tabId: string; level: number }): Promise<void>;
  getZoom(request: { tabId: string }): Promise<number>;
  executeFind(request: FindRequest): Promise<void>;
  stopFind(request: { tabId: string }): Promise<void>;
  /** One text for each address, in the same order. Null for one that can't be had. */
  adblockFetchLists(urls: string[]): Promise<(string | null)[]>;
  /** What may take the place of refused scripts. */
  adblockFetchResources(): Promise<string>;
  /** Null when the ad blocker has no rules. */
  adblockRulesArtifactId(): Promise<string | null>;
  /** Takes filter lists that `@ghostery/adblocker` has compiled. */
  adblockUpdateEngine(serializedBytes: Uint8Array): Promise<{ rulesArtifactId: string }>;
  adblockUpdateSettings(settings: AdblockSettings): Promise<void>;

  /**
   * What the window offers to keep of forms that were sent. There are passwords in it, so the shell has it in its memory
   * alone.
   */
  setOffers(offers: WindowOffers): void;
  getOffers(): Promise<WindowOffers | null>;

  /** Once for each request that was refused. */
  onAdblockBlocked(
    listener: (event: { url: string; pageUrl: string; browserTabId: string }) => void,
  ): () => void;
  onFindResult(listener: (result: BrowserFindResult) => void): () => void;
  onNavigated(listener: (event: Navigated) => void): () => void;
  onLoadingChanged(listener: (event: OfTab<{ loading: boolean }>) => void): () => void;
  onLoadFailed(
    listener: (event: OfTab<EngineEventPayloads["navigation_failed"]>) => void,
  ): () => void;
  onTitleChanged(listener: (event: OfTab<{ title: string }>) => void): () => void;
  onFaviconChanged(listener: (event: OfTab<{ favicon: string | null }>) => void): () => void;
  onThemeChanged(
    listener: (event: OfTab<{ color: string; topEdgeUniform: boolean }>) => void,
  ): () => void;
  onRendererCrashed(listener: (event: OfTab<{ reason?: string }>) => void): () => void;
  onHangingChanged(listener: (event: OfTab<{ isHanging: boolean }>) => void): () => void;
  onAudioStateChanged(
    listener: (event: OfTab<{ isMediaPlaying: boolean; isAudioMuted: boolean }>) => void,
  ): () => void;
  onViewFocused(listener: (event: OfTab) => void): () => void;
  onPageFocused(listener: (event: OfTab) => void): () => void;
  onHtmlFullScreen(listener: (event: OfTab<{ isFullScreen: boolean }>) => void): () => void;
  onListKey(listener: (event: OfTab<{ key: string }>) => void): () => void;
  onTabMessage(listener: (event: OfTab<{ msg: TabMessage }>) => void): () => void;
  /** In kilobytes, by tab. */
  onMemoryStats(listener: (stats: Record<string, number>) => void): () => void;
  onNewTabRequested(listener: (request: NewTabRequest) => void): () => void;
  /** Missing in earlier versions of the desktop program. */
  onTabOffered?(listener: (offer: OfferedTab) => void): () => void;
  /** By the page itself, or by the one that has opened it. */
  onCloseRequested(listener: (event: OfTab) => void): () => void;
  /** It has gone to another window, which opens a tab for it, or was closed from elsewhere, as by the agent. */
  onTabDetached(listener: (event: OfTab<{ isClosed?: boolean }>) => void): () => void;
  onTabAttached(listener: (tab: AttachedBrowserTab) => void): () => void;
}

/** What the panel of a site shows and changes. */
export interface SiteInfoBridge {
  getInfo(tabId: string): Promise<SiteInfoRecord>;
  clearSiteData(tabId: string): Promise<void>;
  deleteDomainCookies(tabId: string, domain: string): Promise<void>;
  setPermission(tabId: string, permission: string, value: SitePermission): Promise<void>;
}

type OfTab<Fields = unknown> = { tabId: string } & Fields;

type Navigated = OfTab<
  EngineEventPayloads["navigation_committed"] & { navigationGeneration: number }
>;

/** Without a window it goes to a new one. */
export type BrowserTabMove = OfTab<{ targetWindowId?: string; luggage?: TabLuggage }>;
export type BrowserTabMoved = { ok: true; targetWindowId: string } | { ok: false; error: string };

/** A page that comes from another window, and what it has shown there. */
export type AttachedBrowserTab = OfTab<{
  url: string;
  title: string;
  favicon?: string | null;
  themeColor?: string;
  topEdgeUniform?: boolean;
  incognito: boolean;
  /** It was another user's, and opens anew. */
  crossUser: boolean;
  luggage?: TabLuggage;
  targetPaneId?: string;
}>;

export interface WindowOffers {
  userId: string;
  offers: { tabId: string | null; entry: unknown }[];
}

export interface FindRequest {
  tabId: string;
  text?: string;
  options?: { findNext?: boolean; forward?: boolean };
}

export interface BrowserFindResult extends FindResult {
  tabId: string;
  /** What was searched for. */
  text: string;
  finalUpdate: boolean;
}

/** What a site wants to open long after the user has pressed something there. */
export interface OfferedTab {
  /** Of the site. */
  host: string;
  request: NewTabRequest;
}

export interface NewTabRequest {
  url: string;
  activate: boolean;
  /** The id that the new tab has to take. */
  browserTabId?: string;
  /** Its opener writes into it, though it has no address. */
  isFilled?: boolean;
  /** The agent has pressed what opens the tab. */
  isByAgent?: boolean;
  /** Whose pane it opens in. */
  sourceBrowserTabId?: string;
  incognito?: boolean;
}
