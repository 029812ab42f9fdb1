import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import type { BrowserTabConfig } from "../../../types/tab-config.ts";
import { browseUrlFor, classifyInput } from "../../../url/typed-address.ts";
import { upgradeToHttps } from "../../../url/upgrade-to-https.ts";
import { webSearchUrl } from "../../../url/web-search.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { defaultTabTitle } from "../../conversation/thread/context/tab-context.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { type TabIcon, tabIconForConfig } from "../../ground/icons/tab-icon.ts";
import { hostLabel } from "../../workspace/recents/recent-sites.ts";
import { BLANK_PAGE, type WebPage } from "../pages/web-page.ts";

/** A tab with a web page, and the address field above it. */
export class BrowserTab {
  readonly type = "browser";
  readonly browserTabId: string;
  readonly page: WebPage;
  @observable accessor isAddressBarFocused = false;
  /** What stands in the address field in place of the page's address. */
  @observable accessor typedAddress: string | null = null;

  constructor(
    readonly id: string,
    private readonly initialConfig: BrowserTabConfig,
    readonly runtime: AppRuntime,
  ) {
    this.browserTabId = initialConfig.browserTabId || crypto.randomUUID();
    const url = upgradeToHttps(initialConfig.url ?? "") || BLANK_PAGE;
    this.page = runtime.browser.pageOf(this.browserTabId, { ...initialConfig, url });
  }

  @computed get config(): BrowserTabConfig {
    const { url, title, favicon, themeColor } = this.page;
    return {
      ...this.initialConfig,
      browserTabId: this.browserTabId,
      url,
      title: title || undefined,
      favicon: favicon ?? undefined,
      themeColor: themeColor ?? undefined,
    };
  }

  get url(): string {
    return this.page.url;
  }

  get title(): string {
    return defaultTabTitle(this.config);
  }

  get displayTitle(): string {
    return this.title;
  }

  get tabSubtitle(): string {
    return hostLabel(this.url);
  }

  @computed get tabIcon(): TabIcon {
    const { favicon, incognito, isBlank, isLoading } = this.page;
    if (isLoading) return { kind: "spinner" };
    if (incognito) return { kind: "static", icon: "incognito" };
    if (!favicon && isBlank) return { kind: "static", icon: "globe" };
    return tabIconForConfig(this.config);
  }

  toggleAudioMute() {
    this.runtime.browser.setAudioMuted(this.browserTabId, !this.page.isAudioMuted);
  }

  get canBookmarkCurrentUrl(): boolean {
    const { barNode, otherNode } = this.runtime.bookmarks;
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
      await bookmarks.togglePage({ url, title, faviconUrl });
    } catch (error) {
      toast.error(failureText(error, t`Failed to toggle bookmark`));
    }
  }

  get isEmptyPage(): boolean {
    return this.page.isBlank;
  }

  get inputUrl(): string {
    return this.typedAddress ?? (this.page.isBlank ? "" : this.page.url);
  }

  @action setInputUrl(text: string) {
    this.typedAddress = text;
  }

  /** What was typed stays until it is opened, or taken back. */
  @action setAddressBarFocused(isFocused: boolean) {
    this.isAddressBarFocused = isFocused;
  }

  @action resetAddress() {
    this.typedAddress = null;
  }

  /** Opens the address that was typed, or searches the web for the words. */
  async submitAddressInput(): Promise<void> {
    const typed = this.inputUrl.trim();
    if (!typed) return;
    const { api, browser } = this.runtime;
    const isAddress = classifyInput(typed) === "browse";
    const url = isAddress ? browseUrlFor(typed) : webSearchUrl(typed, api.baseUrl);
    const hasLeft = await browser.navigateView(this.browserTabId, url ?? typed);
    if (hasLeft && this.inputUrl.trim() === typed) this.resetAddress();
  }

  /** A request for the same page that names another address goes there. */
  setUrl(address: string) {
    const url = upgradeToHttps(address);
    if (url && url !== this.page.url)
      void this.runtime.browser.navigateView(this.browserTabId, url);
  }
}
