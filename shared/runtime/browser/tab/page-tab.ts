/*
 * Presents one web page of the browser store as a tab: titles, icons, toolbar states and overlays
 * are derived from that page, and commands such as navigation, mute, reload and zoom go back to
 * the store under the tab's id. What the page is doing is read from the page object on demand
 * instead of being copied here. The tab itself keeps the config it began with, the time it was
 * opened and a mark for an address just copied. The id has to be settled first, since page and
 * finder are both looked up by it.
 */
import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import type { BrowserTabConfig } from "../../../types/tab-config.ts";
import { upgradeToHttps } from "../../../url/upgrade-to-https.ts";
import { webSearchOrigin } from "../../../url/web-search.ts";
import { withoutLogin } from "../../../url/without-login.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { defaultTabTitle } from "../../conversation/thread/context/tab-context.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { type TabIcon, tabIconForConfig } from "../../ground/icons/tab-icon.ts";
import { BriefMark } from "../../ground/stores/brief-mark.ts";
import { SearchableTab } from "../../workspace/find/searchable-tab.ts";
import type { PaletteAction } from "../../workspace/palette/palette-records.ts";
import { hostLabel } from "../../workspace/recents/recent-sites.ts";
import type { BrowserDownload } from "../downloads/browser-download.ts";
import { type PageErrorView, pageErrorView } from "../pages/page-error.ts";
import type { WebPage } from "../pages/web-page.ts";
import type { WebPagesStore } from "../pages/web-pages-store.ts";
import { clampZoomLevel, ZOOM_STEP, zoomPercent } from "./zoom.ts";

const copiedShownMs = 1500;

/** A tab as far as the page goes that it shows. Several tabs may show the same one. */
export abstract class PageTab extends SearchableTab {
  readonly type = "browser";
  readonly browserTabId: string;
  readonly page: WebPage;
  /**
   * Goes with the tab's id into the three download calls below, so that listing, activity and
   * clearing all count from the same moment.
   */
  readonly tabOpenedAt = Date.now();
  /**
   * Holds the address that was copied for as long as the mark is shown, and null otherwise.
   */
  private readonly copied = new BriefMark(copiedShownMs);

  constructor(
    id: string,
    private readonly initialConfig: BrowserTabConfig,
    runtime: AppRuntime,
    readonly browser: WebPagesStore,
  ) {
    super(id, runtime);
    // An empty id counts as a missing one and is replaced by a fresh UUID; an id that the config
    // brings is kept.
    this.browserTabId = initialConfig.browserTabId || crypto.randomUUID();
    // An empty or missing address falls back to the origin of the web search, so that the page has
    // one to start from.
    const url = upgradeToHttps(initialConfig.url || webSearchOrigin(runtime.api.baseUrl));
    // The url stands after the spread so that it replaces the one in the config. The id is passed
    // by itself, because the config may have come without one.
    this.page = browser.pageOf(this.browserTabId, { ...initialConfig, url });
    this.setFindAdapter(browser.finderOf(this.browserTabId));
  }

  // ---- what its list asks of every tab

  @computed get config(): BrowserTabConfig {
    // Lays the present values of the page over the initial config, so that fields which the page
    // doesn't supply survive. An empty title and a null favicon or colour become undefined, which
    // also covers an older value from the initial config instead of letting it show through.
    const { url, title, favicon, themeColor } = this.page;
    return {
      ...this.initialConfig,
      browserTabId: this.browserTabId,
      url: withoutLogin(url),
      title: title || undefined,
      favicon: favicon ?? undefined,
      themeColor: themeColor ?? undefined,
    };
  }

  get title(): string {
    return defaultTabTitle(this.config);
  }

  /**
   * Only the text on display changes for a blank page; title itself still comes from the config.
   */
  get displayTitle(): string {
    return this.isEmptyPage ? t`New tab` : this.title;
  }

  get tabSubtitle(): string {
    return hostLabel(this.url);
  }

  /**
   * The first match wins, so the order is the ranking: an incognito page that plays media shows
   * the sound icon, and one that loads for the first time shows the incognito icon, not the
   * spinner.
   */
  @computed get tabIcon(): TabIcon {
    const { favicon, hasLoaded, incognito, isBlank, isLoading } = this.page;
    const { isAudioMuted, isMediaPlaying } = this.page;
    if (isMediaPlaying) return { kind: "static", icon: isAudioMuted ? "muted" : "audio" };
    if (incognito) return { kind: "static", icon: "incognito" };
    // Once the page has loaded, a further load keeps the usual icon instead of spinning again.
    if (isLoading && !hasLoaded) return { kind: "spinner" };
    if (!favicon && isBlank) return { kind: "static", icon: "globe" };
    return tabIconForConfig(this.config);
  }

  get actions(): PaletteAction[] {
    return this.findCommands("browser", t`Find in page`);
  }

  // ---- its page

  get url(): string {
    return this.page.url;
  }

  get incognito(): boolean {
    return this.page.incognito;
  }

  get isLoading(): boolean {
    return this.page.isLoading;
  }

  get canGoBack(): boolean {
    return this.page.canGoBack;
  }

  get canGoForward(): boolean {
    return this.page.canGoForward;
  }

  get favicon(): string | null {
    return this.page.favicon;
  }

  get themeColor(): string | null {
    return this.page.themeColor;
  }

  get isEmptyPage(): boolean {
    return this.page.isBlank;
  }

  /**
   * The scheme is matched in any case, and a failure takes the lock away even from an https
   * address.
   */
  get isSecure(): boolean {
    // A server that can't prove who it is is no reason for a lock.
    return /^https:/i.test(this.url) && !this.page.failure;
  }

  get isRendererCrashed(): boolean {
    return this.page.isCrashed;
  }

  get isHanging(): boolean {
    return this.page.isHanging;
  }

  /** Should it go on hanging, the user is asked again. */
  waitForPage() {
    this.page.update({ isHanging: false });
  }

  /** What it has saved since it was opened. */
  @computed get downloads(): readonly BrowserDownload[] {
    return this.browser.downloads.downloadsForTab(this.browserTabId, this.tabOpenedAt);
  }

  /** Something is on its way, or waits to be saved. */
  @computed get hasDownloadActivity(): boolean {
    const { downloads } = this.browser;
    return downloads.hasActivityForTab(this.browserTabId, this.tabOpenedAt);
  }

  clearDownloads(): Promise<void> {
    return this.browser.downloads.clearForTab(this.browserTabId, this.tabOpenedAt);
  }

  /** Of the profile of the open space, for an incognito page too. */
  get partition(): string {
    // Resolving may throw; callers then get a fixed name instead of the error.
    try {
      return this.browser.resolvePartition();
    } catch {
      return "persist:tovane-unknown-browser-fallback";
    }
  }

  /** A request for the same page that names another address goes there. */
  setUrl(address: string) {
    // The address is compared after the upgrade, in the form that the constructor uses too. An
    // empty result, or the address that the page already has, starts no navigation.
    const url = upgradeToHttps(address);
    if (url && url !== this.url) void this.browser.navigateView(this.browserTabId, url);
  }

  toggleAudioMute() {
    this.browser.setAudioMuted(this.browserTabId, !this.page.isAudioMuted);
  }

  // ---- what stands in its place

  get showIncognitoEmptyOverlay(): boolean {
    return this.isEmptyPage && this.incognito;
  }

  get showStartPageOverlay(): boolean {
    return this.isEmptyPage && !this.incognito;
  }

  /**
   * Stays up until the page has loaded, so it holds for a blank page and for one on its first way
   * to an address. The loading backdrop below is the second case alone.
   */
  get showStartPageBackdrop(): boolean {
    return !this.incognito && !this.page.hasLoaded;
  }

  get showLoadingContentBackdrop(): boolean {
    return this.showStartPageBackdrop && !this.isEmptyPage;
  }

  get showPageErrorOverlay(): boolean {
    return this.pageErrorView !== null;
  }

  get pageErrorView(): PageErrorView | null {
    return pageErrorView(this.page);
  }

  /**
   * A blank page is covered by one of the two empty overlays and a failed one by the error
   * overlay; what is left is the page itself.
   */
  get showsPage(): boolean {
    return !this.isEmptyPage && !this.showPageErrorOverlay;
  }

  reloadAfterPageError() {
    void this.browser.reload(this.browserTabId);
  }

  // ---- what the user does with it

  get canCopyCurrentUrl(): boolean {
    return !this.isEmptyPage;
  }

  get urlJustCopied(): boolean {
    return this.copied.value !== null;
  }

  copyCurrentUrl() {
    // Checked here as well, so that a shortcut on a blank page neither touches the clipboard nor
    // sets the mark.
    if (!this.canCopyCurrentUrl) return;
    this.runtime.copyToClipboard(this.url);
    this.copied.show(this.url);
  }

  get canBookmarkCurrentUrl(): boolean {
    const { barNode, otherNode } = this.runtime.bookmarks;
    // One of the two nodes is enough: with barNode null and otherNode set a bookmark is possible,
    // with both null it is not.
    return /^https?:/i.test(this.url) && (barNode ?? otherNode) !== null;
  }

  get isCurrentUrlBookmarked(): boolean {
    return this.runtime.bookmarks.isBookmarked(this.url);
  }

  async toggleBookmark(): Promise<void> {
    const { bookmarks, toast } = this.runtime;
    if (!this.canBookmarkCurrentUrl) {
      toast.error(t`Bookmarks aren't ready yet — try again in a moment`);
      return;
    }
    const { favicon: faviconUrl, title, url } = this.page;
    try {
      // A rejection ends in a toast, so callers needn't handle a failed toggle themselves.
      await bookmarks.togglePage({ url, title, faviconUrl });
    } catch (error) {
      toast.error(failureText(error, t`Failed to toggle bookmark`));
    }
  }

  get zoomPercent(): number {
    return zoomPercent(this.page.zoomLevel);
  }

  zoomIn() {
    this.setZoom(this.page.zoomLevel + ZOOM_STEP);
  }

  zoomOut() {
    this.setZoom(this.page.zoomLevel - ZOOM_STEP);
  }

  zoomReset() {
    this.setZoom(0);
  }

  /**
   * The three zoom commands all end here, so no level goes from this class to the store without
   * being clamped first.
   */
  private setZoom(level: number) {
    this.browser.setZoom(this.browserTabId, clampZoomLevel(level));
  }
}
