import { action, autorun, computed, observable, runInAction, when } from "mobx";
import { addressFieldUrl, isOwnLink } from "../../../url/address-field-url.ts";
import { displayUrl } from "../../../url/display-url.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import {
  ghostBackspace,
  ghostPartsOf,
  type InlineCompletion,
  resolveInlineCompletion,
  trackGhostDismissal,
} from "../omnibox/inline-completion.ts";
import { type OmniboxSuggestion, suggestionNavigateUrl } from "../omnibox/suggestion.ts";
import { copyWithToast } from "../omnibox/suggestion-actions.ts";
import { SuggestionChoice } from "../omnibox/suggestion-choice.ts";
import { SuggestionsEngine } from "../omnibox/suggestions-engine.ts";
import { ToolbarTab } from "./toolbar-panels.ts";
import { typedAddressesOf } from "./typed-addresses.ts";

/** To look for more, such as a whole page that was pasted, would hold up each letter. */
const longestQuestion = 2000;

/** A tab with a web page, and the address field above it. */
export class BrowserTab extends ToolbarTab {
  @observable accessor addressBarFocused = false;
  /** Grows whenever a reload takes back what was typed. */
  @observable accessor addressBarResetNonce = 0;
  /** What stands in the address field in place of the page's address. */
  @observable private accessor typedAddress: string | null = null;
  /** Which navigation of the page was the last when the field was left. */
  private leftAt = 0;
  /** The address of a page that was still to arrive when the field was left. */
  @observable private accessor awaitedUrl: string | null = null;
  private stopAwaiting: Disposer | null = null;
  private stopArriving: Disposer | null = null;
  @observable private accessor isGhostArmed = false;
  @observable private accessor isGhostDismissed = false;
  private readonly keywordMode = this.runtime.omnibox.openMode();
  private readonly suggestionsEngine = new SuggestionsEngine(
    "browser-address",
    this.keywordMode,
    this.incognito,
  );
  private readonly choice = new SuggestionChoice(this.suggestionsEngine);
  private stopSuggesting: Disposer | null = null;

  constructor(...tab: ConstructorParameters<typeof ToolbarTab>) {
    super(...tab);
    const left = typedAddressesOf(this.runtime).get(this.browserTabId);
    if (!left || left.url !== this.url) return;
    this.typedAddress = left.text;
    this.awaitPage();
  }

  override dispose() {
    super.dispose();
    this.stopAwaiting?.();
    this.stopArriving?.();
    this.stopSuggesting?.();
    this.suggestionsEngine.close();
    this.keywordMode.close();
  }

  discussWithAi() {
    this.closeMenu();
    void this.runtime.tabs.discussTabWithAi(this);
  }

  // ---- what stands in the address field

  /** What was typed stays until it is opened or taken back, or the page goes on after the user has left the field. */
  get inputUrl(): string {
    const { isBlank, url } = this.page;
    const typed = this.isTypedKept ? this.typedAddress : null;
    return typed ?? (isBlank ? "" : url);
  }

  get isAddressTyped(): boolean {
    return this.isTypedKept && this.typedAddress !== null;
  }

  /** Of the field itself: the row that the user has chosen, or what was typed. The page's address is shorter while nobody writes there. */
  @computed get addressText(): string {
    if (!this.addressBarFocused) return displayUrl(this.inputUrl);
    const { chosenRow } = this.choice;
    return (chosenRow && suggestionNavigateUrl(chosenRow)) ?? this.inputUrl;
  }

  @action setInputUrl(text: string) {
    const { dismissed } = trackGhostDismissal(this.isGhostDismissed, this.inputUrl, text);
    this.isGhostDismissed = dismissed;
    this.typedAddress = text;
    this.choice.reset();
    if (!this.addressBarFocused) this.leftAt = this.page.navigationGeneration;
    const { browserTabId, incognito, runtime, url } = this;
    if (!incognito) typedAddressesOf(runtime).put(browserTabId, { text, url });
  }

  /** What was typed in another window, whose page opens here anew. */
  @action takeOverTypedAddress(text: string) {
    this.typedAddress = text;
    this.awaitPage();
  }

  @action handleOmniboxInput() {
    this.isGhostArmed = true;
    if (!this.incognito) void this.keywordMode.handleAddressInput(this.inputUrl);
  }

  updateAddressInput(text: string) {
    this.setInputUrl(text);
    this.handleOmniboxInput();
  }

  /** Follows what was typed. In place of the page's address it stands alone. */
  addSpokenText(spoken: string) {
    const text = spoken.trim();
    if (!text) return;
    const typed = this.isAddressTyped ? this.inputUrl.trim() : "";
    // The user may have gone on elsewhere since.
    if (this.runtime.panes.isActivePaneTab(this.id)) this.setAddressBarFocused(true);
    this.updateAddressInput(typed ? `${typed} ${text}` : text);
  }

  @action setAddressBarFocused(isFocused: boolean) {
    if (!this.isTypedKept || !(isFocused || this.typedAddress?.trim())) this.resetAddress();
    if (this.addressBarFocused) this.leftAt = this.page.navigationGeneration;
    // An empty page tells of its arrival only after it has come.
    if (!isFocused && (this.isEmptyPage || !this.page.isLive)) this.awaitPage();
    this.addressBarFocused = isFocused;
    this.isGhostArmed = false;
    if (!isFocused) this.endSuggestions();
  }

  @action resetAddress() {
    if (this.typedAddress === null) return;
    this.typedAddress = null;
    typedAddressesOf(this.runtime).remove(this.browserTabId);
  }

  /** The page is loaded anew, and its address shows again. */
  @action resetAddressBar() {
    this.keywordMode.handleCancel();
    this.setAddressBarFocused(false);
    this.resetAddress();
    this.addressBarResetNonce++;
  }

  /** Answers the address to open in this tab. There is none for an empty text, or one that goes elsewhere. */
  submitAddressInput(text: string): string | null {
    const { keywordMode } = this;
    const { api, panes } = this.runtime;
    if (keywordMode.inOmniboxMode) {
      keywordMode.handleSubmit(keywordMode.stripKeywordPrefix(text));
      this.setAddressBarFocused(false);
      this.resetAddress();
      this.browser.focusPage(this.browserTabId);
      return null;
    }
    const url = addressFieldUrl(text, api.baseUrl);
    if (!url) return null;
    this.setInputUrl(url);
    this.setAddressBarFocused(false);
    if (!isOwnLink(url)) return url;
    this.resetAddress();
    void panes.navigation.smartOpenUrl(url);
    return null;
  }

  /** Opens what was typed, which gives way at once when the user stays on the page. */
  async openTypedAddress(text = this.inputUrl): Promise<void> {
    const url = this.submitAddressInput(text);
    if (!url) return;
    const { browser, browserTabId } = this;
    browser.markTypedNavigation(browserTabId);
    const isOnItsWay = await browser.navigateView(browserTabId, url);
    if (!isOnItsWay) {
      if (this.typedAddress === url) this.resetAddress();
      return;
    }
    this.stopArriving?.();
    this.stopArriving = when(
      () => !this.isLoading && !this.page.failure,
      () => {
        // It was a file, which has left the page as it was.
        if (!this.addressBarFocused && this.typedAddress === url) this.resetAddress();
      },
    );
    // By then the user may write here again.
    if (!this.addressBarFocused) browser.focusPage(browserTabId);
  }

  // ---- what it proposes

  /** What Enter does, and a press on a row: opens it, or copies the result of a sum. Without rows, the text is opened. */
  async openSuggestion(row = this.selectedUnifiedSuggestion): Promise<void> {
    if (row?.primary.type !== "copy") {
      return this.openTypedAddress((row && suggestionNavigateUrl(row)) ?? undefined);
    }
    const { browser } = this.runtime;
    this.setAddressBarFocused(false);
    await copyWithToast(this.runtime, row.primary.text);
    if (!this.addressBarFocused) browser.focusPage(this.browserTabId);
  }

  get unifiedSuggestions(): readonly OmniboxSuggestion[] {
    return this.choice.rows;
  }

  @computed get hasOmniboxSuggestions(): boolean {
    return this.unifiedSuggestions.length > 0;
  }

  get selectedUnifiedSuggestion(): OmniboxSuggestion | null {
    return this.choice.row;
  }

  /** For the list of suggestions, which lies above the page. */
  @computed get omniboxOverlayData() {
    const { incognito, themeColor, unifiedSuggestions: suggestions } = this;
    if (!this.addressBarFocused || suggestions.length === 0) return null;
    return { selectedIndex: this.choice.displayIndex, themeColor, incognito, suggestions };
  }

  moveSuggestion(delta: number) {
    this.choice.move(delta);
  }

  resetSuggestionIndex() {
    this.choice.reset();
  }

  // ---- its completion in grey

  @computed get inlineGhostParts() {
    return ghostPartsOf(this.shownCompletion);
  }

  /** Whether the key has taken the completion away, and so no character. */
  @action handleInlineGhostBackspace(): boolean {
    const { dismissed, consumed } = ghostBackspace(this.isGhostDismissed, this.shownCompletion);
    this.isGhostDismissed = dismissed;
    return consumed;
  }

  @action acceptInlineCompletion(): boolean {
    const { completion } = this;
    if (!completion) return false;
    this.isGhostDismissed = false;
    this.updateAddressInput(completion.acceptedText);
    return true;
  }

  private get isTypedKept(): boolean {
    const { addressBarFocused, awaitedUrl, leftAt, page } = this;
    return addressBarFocused || page.navigationGeneration === leftAt || page.url === awaitedUrl;
  }

  /** That it comes is no reason to take back what was typed, but that it goes on is. */
  private awaitPage() {
    const { url } = this;
    this.stopAwaiting?.();
    this.awaitedUrl = url;
    this.stopAwaiting = when(
      () => this.url !== url,
      () =>
        runInAction(() => {
          this.awaitedUrl = null;
        }),
    );
  }

  private get completion(): InlineCompletion | null {
    const { index, row, rows } = this.choice;
    return resolveInlineCompletion(this.inputUrl, index, row, rows);
  }

  private get shownCompletion(): InlineCompletion | null {
    const isWanted = this.isGhostArmed && !this.isGhostDismissed && !this.choice.chosenRow;
    return isWanted ? this.completion : null;
  }

  /** Empty for what the page shows already. */
  private get suggestedText(): string {
    const typed = this.inputUrl.trim();
    return typed === this.url ? "" : this.inputUrl;
  }

  /** For who shows them, until the field is left. Others learn nothing of what is typed. */
  beginSuggestions() {
    const { runtime, suggestionsEngine } = this;
    if (this.stopSuggesting) return;
    suggestionsEngine.setRuntime(runtime, runtime.canBrowse);
    this.stopSuggesting = autorun(() => {
      const { suggestedText: text } = this;
      suggestionsEngine.setText(text.length > longestQuestion ? "" : text);
    });
  }

  private endSuggestions() {
    this.stopSuggesting?.();
    this.stopSuggesting = null;
    this.suggestionsEngine.setText("");
    this.choice.reset();
  }
}
