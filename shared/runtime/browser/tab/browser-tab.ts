/*
 * Joins a web page's state with what one tab adds to it: the address field, its suggestions, the
 * toolbar panels, find and zoom. The state of the page is held by a WebPage that the store hands
 * out by browserTabId, and most getters just read it, so a change made through the store comes
 * back by way of the page. Typed text goes to AddressInput, from which AddressSuggestions derives
 * its proposals. Opening it runs from openTypedAddress through submitAddressInput to the store's
 * visit, whose answer decides when the text gives way to the page's address. A tab that is done
 * with needs dispose, which ends what its parts follow.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import type { PanelRect } from "../../../types/overlay.ts";
import type { BrowserTabConfig } from "../../../types/tab-config.ts";
import { addressFieldUrl, givenFieldAddress, isOwnLink } from "../../../url/address-field-url.ts";
import { displayUrl } from "../../../url/display-url.ts";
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
import type { KeywordMode } from "../omnibox/keywords/keyword-mode.ts";
import { type OmniboxSuggestion, suggestionNavigateUrl } from "../omnibox/suggestion.ts";
import { copyWithToast } from "../omnibox/suggestion-actions.ts";
import { SuggestionsEngine } from "../omnibox/suggestions-engine.ts";
import { openBlankPage } from "../pages/open-blank-page.ts";
import { type PageErrorView, pageErrorView } from "../pages/page-error.ts";
import type { WebPage } from "../pages/web-page.ts";
import type { WebPagesStore } from "../pages/web-pages-store.ts";
import { AddressInput } from "./address-input.ts";
import { AddressSuggestions } from "./address-suggestions.ts";
import { type BrowserMenuItem, toolbarMenuOf } from "./toolbar-menu.ts";
import { ToolbarPanels } from "./toolbar-panels.ts";
import { typedAddressesOf } from "./typed-addresses.ts";
import { clampZoomLevel, ZOOM_STEP, zoomPercent } from "./zoom.ts";

const copiedShownMs = 1500;

/** A tab with a web page: what it shows of that, and all that can be done with it. Several tabs may show the same page. */
export class BrowserTab extends SearchableTab {
  readonly type = "browser";
  readonly browserTabId: string;
  readonly page: WebPage;
  /**
   * Taken anew for each tab object and not kept in the config, so a tab built again for the same
   * page counts downloads from its own start.
   */
  readonly tabOpenedAt = Date.now();
  /** Grows whenever a reload takes back what was typed. */
  @observable accessor addressBarResetNonce = 0;

  private readonly copied = new BriefMark(copiedShownMs);
  /**
   * The panels get functions instead of values: browserTabId is assigned later, in the
   * constructor, and the answers change while the tab lives.
   */
  private readonly panels = new ToolbarPanels({
    seesTab: () => this.runtime.panes.isTabShown(this.id),
    isInPage: () => this.browser.focusedBrowserTabId === this.browserTabId,
    url: () => this.url,
  });
  private readonly address: AddressInput;
  private readonly keywordMode: KeywordMode;
  private readonly suggestions: AddressSuggestions;

  constructor(
    id: string,
    private readonly initialConfig: BrowserTabConfig,
    runtime: AppRuntime,
    readonly browser: WebPagesStore,
  ) {
    super(id, runtime);
    // An empty id counts as none. The chosen id goes out again through config, so a tab restored
    // from that finds the same page and the same unsent text.
    this.browserTabId = initialConfig.browserTabId || crypto.randomUUID();
    const url = initialConfig.url || webSearchOrigin(runtime.api.baseUrl);
    // The page has to be there before the address field and the suggestions, which both read it.
    // The url is spread last, so that the fallback to the search page wins over an empty one.
    this.page = browser.pageOf(this.browserTabId, { ...initialConfig, url });
    this.setFindAdapter(browser.finderOf(this.browserTabId));

    const { browserTabId, incognito, page } = this;
    this.address = new AddressInput(browserTabId, page, () => typedAddressesOf(runtime));
    this.keywordMode = runtime.omnibox.openMode();
    // The engine is told of incognito here, once, since it decides where typed text may be sent.
    const engine = new SuggestionsEngine("browser-address", this.keywordMode, incognito);
    engine.setRuntime(runtime, runtime.canBrowse);
    this.suggestions = new AddressSuggestions(this.address, page, engine);
  }

  /**
   * Ends what this tab has set going. The page is left to the store, as another tab may still show
   * it.
   */
  dispose() {
    this.panels.dispose();
    this.address.close();
    this.suggestions.close();
    this.keywordMode.close();
  }

  // ---- what its list asks of every tab

  @computed get config(): BrowserTabConfig {
    const { url, title, favicon, themeColor, history, zoomLevel } = this.page;
    return {
      ...this.initialConfig,
      browserTabId: this.browserTabId,
      url: withoutLogin(url),
      title: title || undefined,
      favicon: favicon ?? undefined,
      themeColor: themeColor ?? undefined,
      zoomLevel: zoomLevel || undefined,
      history,
    };
  }

  get title(): string {
    return defaultTabTitle(this.config);
  }

  get displayTitle(): string {
    return this.isEmptyPage ? t`New tab` : this.title;
  }

  get tabSubtitle(): string {
    return hostLabel(this.url);
  }

  /**
   * The order of the checks is the order of importance. A muted incognito page that plays a video
   * shows "muted", not the incognito icon, and the spinner is for the first load alone: later ones
   * keep the page's own icon.
   */
  @computed get tabIcon(): TabIcon {
    const { favicon, hasLoaded, incognito, isBlank, isLoading } = this.page;
    const { isAudioMuted, isMediaPlaying } = this.page;
    if (isMediaPlaying) return { kind: "static", icon: isAudioMuted ? "muted" : "audio" };
    if (incognito) return { kind: "static", icon: "incognito" };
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
   * Goes by the page's address and not by the text of the field, so a typed https address gets no
   * lock before it has been opened.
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
    // An error here would reach whoever reads the getter, so a fixed partition name is answered in
    // its place.
    try {
      return this.browser.resolvePartition();
    } catch {
      return "persist:tovane-unknown-browser-fallback";
    }
  }

  /** A request for the same page that names another address goes there. */
  setUrl(address: string) {
    // An address also counts as shown when its upgraded form is the page's. Otherwise asking for
    // the http form of an open https page would load it a second time.
    const isShown = [address, upgradeToHttps(address)].includes(this.url);
    if (address && !isShown) void this.browser.navigateView(this.browserTabId, address);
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
   * Holds until the page has loaded for the first time, whether it is blank or on its way to an
   * address. The getter after it narrows this to a page that has an address.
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
   * The counterpart of the overlays: a blank page and a failed one are both covered by something
   * else.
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

  async copyCurrentUrl(): Promise<void> {
    // Read before the wait, so the mark belongs to the address that was copied even if the page
    // goes on meanwhile. A copy that fails shows no mark.
    const { url } = this;
    if (!this.canCopyCurrentUrl) return;
    if (await this.runtime.copyToClipboard(url)) this.copied.show(url);
  }

  /**
   * One of the two bookmark folders is enough. While both are null there is nowhere to put a page,
   * and addresses other than http and https are left out.
   */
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
    // Title, icon and address are read together before the wait, so a navigation during it can't
    // mix two pages in one bookmark.
    const { favicon: faviconUrl, title, url } = this.page;
    try {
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

  // ---- the panels at its toolbar, of which one is open at most

  get hasOpenPanel(): boolean {
    return this.panels.open !== null;
  }

  get menuOpen(): boolean {
    return this.panels.open === "menu";
  }

  get siteInfoOpen(): boolean {
    return this.panels.open === "siteInfo";
  }

  get downloadsPanelOpen(): boolean {
    return this.panels.open === "downloads";
  }

  get extensionsMenuOpen(): boolean {
    return this.panels.open === "extensions";
  }

  get extensionsMenuAnchor(): PanelRect | null {
    return this.panels.anchor;
  }

  get incognitoInfoOpen(): boolean {
    return this.panels.open === "incognitoInfo";
  }

  get adblockShieldOpen(): boolean {
    return this.panels.open === "adblock";
  }

  /**
   * These are arrow functions in fields, so they keep their tab when handed on alone as callbacks.
   */
  readonly openMenu = () => this.panels.show("menu");
  readonly closeMenu = () => this.panels.hide("menu");
  readonly openSiteInfo = () => this.panels.show("siteInfo");
  readonly closeSiteInfo = () => this.panels.hide("siteInfo");
  readonly openDownloadsPanel = () => this.panels.show("downloads");
  readonly closeDownloadsPanel = () => this.panels.hide("downloads");
  readonly openIncognitoInfo = () => this.panels.show("incognitoInfo");
  readonly closeIncognitoInfo = () => this.panels.hide("incognitoInfo");
  readonly openAdblockShield = () => this.panels.show("adblock");
  readonly closeAdblockShield = () => this.panels.hide("adblock");
  readonly openExtensionsMenu = (anchor?: PanelRect) => this.panels.show("extensions", anchor);
  readonly closeExtensionsMenu = () => this.panels.hide("extensions");

  closeAllPanels() {
    this.panels.show(null);
  }

  /**
   * The panels close on a blank page too, although it has nothing to search and gets no find bar.
   */
  override openFind(anchor?: PanelRect) {
    this.closeAllPanels();
    if (!this.isEmptyPage) super.openFind(anchor);
  }

  // ---- its menu

  @computed get menuItems(): BrowserMenuItem[] {
    return toolbarMenuOf(this.page, this.runtime);
  }

  openNewTabFromMenu({ incognito }: { incognito?: boolean } = {}) {
    this.closeMenu();
    void openBlankPage(this.runtime, { incognito });
  }

  openHistoryTab() {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser-history" } });
  }

  openDownloadsFromMenu() {
    this.closeMenu();
    this.runtime.panes.navigation.openResource({ config: { type: "browser-downloads" } });
  }

  /**
   * The menu needs no closing of its own here, since the panel shown takes its place. The find
   * command after this one closes all panels by way of openFind.
   */
  openExtensionsMenuFromMenu(anchor: PanelRect) {
    this.openExtensionsMenu(anchor);
  }

  openFindFromMenu(bounds: PanelRect) {
    this.openFind(bounds);
  }

  discussWithAi() {
    this.closeMenu();
    void this.runtime.tabs.discussTabWithAi(this);
  }

  openDevToolsFromMenu() {
    this.closeMenu();
    this.browser.openDevTools(this.browserTabId);
  }

  openSettingsTab() {
    this.closeMenu();
    this.runtime.settings.open();
  }

  // ---- the address field

  get addressBarFocused(): boolean {
    return this.address.isFocused;
  }

  get inputUrl(): string {
    return this.address.text;
  }

  get isAddressTyped(): boolean {
    return this.address.isTyped;
  }

  /** Of the field itself: the row that the user has chosen, or what was typed. The page's address is shorter while nobody writes there. */
  @computed get addressText(): string {
    if (!this.addressBarFocused) return displayUrl(this.inputUrl);
    const { chosenRow } = this.suggestions.choice;
    // Without a chosen row, or with one for which suggestionNavigateUrl answers null, the text of
    // the field stands.
    return (chosenRow && suggestionNavigateUrl(chosenRow)) ?? this.inputUrl;
  }

  /**
   * noteEdit comes first, because it compares the new text with the one still in the field. The
   * action lets observers see both changes as one.
   */
  @action setInputUrl(text: string) {
    this.suggestions.noteEdit(text);
    this.address.type(text);
  }

  /** What was typed in another window, whose page opens here anew. */
  takeOverTypedAddress(text: string) {
    this.address.takeOver(text);
  }

  /**
   * Runs after the text is set, since keyword mode reads it from the field. Text above an
   * incognito page isn't handed to keyword mode.
   */
  handleOmniboxInput() {
    this.suggestions.armGhost(true);
    if (!this.incognito) void this.keywordMode.handleAddressInput(this.inputUrl);
  }

  /**
   * The way for text that the user enters. setInputUrl by itself sets the text without arming the
   * completion, which suits an address put there by the program.
   */
  updateAddressInput(text: string) {
    this.setInputUrl(text);
    this.handleOmniboxInput();
  }

  /** Follows what was typed. In place of the page's address it stands alone. */
  addSpokenText(spoken: string) {
    const text = spoken.trim();
    if (!text) return;
    // inputUrl falls back to the page's address, so isAddressTyped has to tell whether there is
    // anything to follow. With "good" typed, "shoes" makes "good shoes"; above an untouched
    // address it makes "shoes".
    const typed = this.isAddressTyped ? this.inputUrl.trim() : "";
    // The user may have gone on elsewhere since.
    if (this.runtime.panes.isActivePaneTab(this.id)) this.setAddressBarFocused(true);
    this.updateAddressInput(typed ? `${typed} ${text}` : text);
  }

  /**
   * Entering the field disarms the completion as well, so text that stands there already isn't
   * completed until the next input. Leaving it also stops the questions, and whoever shows
   * suggestions has to begin again.
   */
  @action setAddressBarFocused(isFocused: boolean) {
    this.address.setFocused(isFocused);
    this.suggestions.armGhost(false);
    if (!isFocused) this.suggestions.end();
  }

  resetAddress() {
    this.address.reset();
  }

  /** The page is loaded anew, and its address shows again. */
  @action resetAddressBar() {
    this.keywordMode.handleCancel();
    this.setAddressBarFocused(false);
    // Leaving the field keeps text that isn't blank, so a reload has to drop it in a step of its
    // own.
    this.resetAddress();
    this.addressBarResetNonce++;
  }

  /** Answers the address to open in this tab. There is none for an empty text, or one that goes elsewhere. */
  submitAddressInput(text: string): string | null {
    const { keywordMode } = this;
    const { api, panes } = this.runtime;
    // In keyword mode the text is a request to that mode and no address. It is handed over without
    // its prefix, the field is cleared, and the page gets the keyboard.
    if (keywordMode.inOmniboxMode) {
      keywordMode.handleSubmit(keywordMode.stripKeywordPrefix(text));
      this.setAddressBarFocused(false);
      this.resetAddress();
      this.browser.focusPage(this.browserTabId);
      return null;
    }
    const url = addressFieldUrl(text, api.baseUrl);
    if (!url) return null;
    // The resolved address replaces the raw text before the field is left, so it is what shows
    // while the page is on its way.
    this.setInputUrl(url);
    this.setAddressBarFocused(false);
    // A link of the app's own opens elsewhere, so this page doesn't change and its address has to
    // show again.
    if (!isOwnLink(url)) return url;
    this.resetAddress();
    void panes.navigation.smartOpenUrl(url);
    return null;
  }

  /** Opens what was typed, which gives way at once when the user stays on the page. */
  async openTypedAddress(text = this.inputUrl): Promise<void> {
    const url = this.submitAddressInput(text);
    if (!url) return;
    const { address, browser, browserTabId } = this;
    // A function, because the focus may change while the visit is under way and the answer has to
    // be that of the moment.
    const writesHere = () => this.addressBarFocused;
    // An address the user gave goes to the visit in the form that givenFieldAddress answers. Where
    // that is null, as it may be for search words, the resolved one is taken.
    const given = givenFieldAddress(text) ?? url;
    // A refused visit takes the text back at once; an accepted one does so when the page has come
    // to rest without a failure. Both compare the text with url first, so anything typed since
    // then stays.
    const isOnItsWay = await browser.visit(browserTabId, given, writesHere);
    if (isOnItsWay) address.resetOnArrival(url);
    else address.resetOpened(url);
  }

  // ---- what it proposes

  /** For who shows suggestions, until the field is left. */
  beginSuggestions() {
    this.suggestions.begin();
  }

  /** What Enter does, and a press on a row: opens it, or copies the result of a sum. Without rows, the text is opened. */
  async openSuggestion(row = this.selectedUnifiedSuggestion): Promise<void> {
    if (row?.primary.type !== "copy") {
      // An address is as it was typed: the row has made https of it.
      const url = row && row.kind !== "go-to-url" ? suggestionNavigateUrl(row) : null;
      // The default of openTypedAddress steps in for undefined but not for null, hence the
      // conversion. With no row, or one of kind go-to-url, the field's own text is opened.
      return this.openTypedAddress(url ?? undefined);
    }
    const { browser } = this.runtime;
    this.setAddressBarFocused(false);
    await copyWithToast(this.runtime, row.primary.text);
    // The copy takes time, and the user may have returned to the field by then. Moving the focus
    // regardless would take the keyboard from them in the middle of a word.
    if (!this.addressBarFocused) browser.focusPage(this.browserTabId);
  }

  get unifiedSuggestions(): readonly OmniboxSuggestion[] {
    return this.suggestions.choice.rows;
  }

  @computed get hasOmniboxSuggestions(): boolean {
    return this.unifiedSuggestions.length > 0;
  }

  /**
   * The row that Enter acts on, which may be one that nobody chose. chosenRow, which addressText
   * reads, is null in that case, so the field keeps the typed text.
   */
  get selectedUnifiedSuggestion(): OmniboxSuggestion | null {
    return this.suggestions.choice.row;
  }

  /** For the list of suggestions, which lies above the page. */
  @computed get omniboxOverlayData() {
    const { incognito, themeColor, unifiedSuggestions: suggestions } = this;
    // Null closes the list: rows may still be there after the field has been left, and an empty
    // list has nothing to lay over the page.
    if (!this.addressBarFocused || suggestions.length === 0) return null;
    const selectedIndex = this.suggestions.choice.index;
    return { selectedIndex, themeColor, incognito, suggestions };
  }

  moveSuggestion(delta: number) {
    this.suggestions.choice.move(delta);
  }

  resetSuggestionIndex() {
    this.suggestions.choice.reset();
  }

  /** The completion in grey behind the text. */
  get inlineGhostParts() {
    return this.suggestions.ghostParts;
  }

  /** Whether the key has taken the completion away, and so no character. */
  handleInlineGhostBackspace(): boolean {
    return this.suggestions.takeBackspace();
  }

  /**
   * Works for a completion that Backspace has dismissed too. The accepted text goes in like typed
   * text, so it is stored and may be completed further. With nothing to take, the text stays as it
   * is and the answer is false.
   */
  @action acceptInlineCompletion(): boolean {
    const completion = this.suggestions.takeCompletion();
    if (completion) this.updateAddressInput(completion.acceptedText);
    return completion !== null;
  }

  /**
   * All three zoom methods pass through here, so none can send a level outside the range. They
   * start from the page's own level, which lets a tab go on from a zoom that was set elsewhere.
   */
  private setZoom(level: number) {
    this.browser.setZoom(this.browserTabId, clampZoomLevel(level));
  }
}
