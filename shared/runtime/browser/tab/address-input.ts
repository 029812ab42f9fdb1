import { action, observable, runInAction, when } from "mobx";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import type { WebPage } from "../pages/web-page.ts";
import type { TypedAddress } from "./typed-addresses.ts";

/**
 * The text in the address field above a page: the page's address, or what was typed in its place. That stays until it is
 * opened or taken back, or the page goes on after the user has left the field.
 */
export class AddressInput {
  @observable accessor isFocused = false;
  @observable private accessor typed: string | null = null;
  /** Which navigation of the page was the last when the field was left. */
  private leftAt = 0;
  /** The address of a page that was still to arrive when the field was left. */
  @observable private accessor awaitedUrl: string | null = null;
  private stopAwaiting: Disposer | null = null;
  private stopArriving: Disposer | null = null;

  constructor(
    private readonly browserTabId: string,
    private readonly page: WebPage,
    /** What the next start finds. */
    private readonly unsent: () => Pick<UnsentEntries<TypedAddress>, "get" | "put" | "remove">,
  ) {
    const left = unsent().get(browserTabId);
    if (left?.url === page.url) this.takeOver(left.text);
  }

  close() {
    this.stopAwaiting?.();
    this.stopArriving?.();
  }

  get text(): string {
    const { isBlank, url } = this.page;
    const typed = this.isKept ? this.typed : null;
    return typed ?? (isBlank ? "" : url);
  }

  get isTyped(): boolean {
    return this.isKept && this.typed !== null;
  }

  @action type(text: string) {
    const { browserTabId, page } = this;
    this.typed = text;
    if (!this.isFocused) this.leftAt = page.navigationGeneration;
    if (!page.incognito) this.unsent().put(browserTabId, { text, url: page.url });
  }

  /** What was typed elsewhere, above the same page, which opens here anew. */
  @action takeOver(text: string) {
    this.typed = text;
    this.awaitPage();
  }

  @action setFocused(isFocused: boolean) {
    const { page } = this;
    if (!this.isKept || !(isFocused || this.typed?.trim())) this.reset();
    if (this.isFocused) this.leftAt = page.navigationGeneration;
    // An empty page tells of its arrival only after it has come.
    if (!isFocused && (page.isBlank || !page.isLive)) this.awaitPage();
    this.isFocused = isFocused;
  }

  @action reset() {
    if (this.typed === null) return;
    this.typed = null;
    this.unsent().remove(this.browserTabId);
  }

  /** Takes back an address that was opened, unless the user has gone on typing. */
  resetOpened(url: string) {
    if (this.typed === url) this.reset();
  }

  /** Does so once the page has come to rest: what was opened was a file, which has left the page as it was. */
  resetOnArrival(url: string) {
    const { page } = this;
    this.stopArriving?.();
    this.stopArriving = when(
      () => !page.isLoading && !page.failure,
      () => this.isFocused || this.resetOpened(url),
    );
  }

  private get isKept(): boolean {
    const { awaitedUrl, isFocused, leftAt, page } = this;
    return isFocused || page.navigationGeneration === leftAt || page.url === awaitedUrl;
  }

  /** The page's arrival is no reason to take back what was typed, but its going on is. */
  private awaitPage() {
    const { page } = this;
    const { url } = page;
    this.stopAwaiting?.();
    this.awaitedUrl = url;
    this.stopAwaiting = when(
      () => page.url !== url,
      () =>
        runInAction(() => {
          this.awaitedUrl = null;
        }),
    );
  }
}
