import { t } from "@lingui/core/macro";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { EngineTabStatus } from "../../../types/browser-engine.ts";
import type { PanelRect } from "../../../types/overlay.ts";
import { upgradeToHttps } from "../../../url/upgrade-to-https.ts";
import { withoutLogin } from "../../../url/without-login.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { isFocusNowhere, isPagePlace } from "../../ground/page/focus.ts";
import type { EngineLine } from "./engine-line.ts";
import { blankPage } from "./open-blank-page.ts";
import { toLoadFailure } from "./page-events.ts";
import type { PagePlace } from "./page-place.ts";
import type { WebPage } from "./web-page.ts";

/**
 * A site that answers at all has mostly done so by then. Chromium waits for two minutes. The address as it was given may
 * lead to the same slow https, which is not to begin anew each time.
 */
const answerMs = { https: 5000, given: 15_000 };

/**
 * A page in the engine, which lies above this page. It belongs to its tab, not to what draws the tab: it goes on while
 * something else shows, and while this page loads anew.
 */
export class PageView {
  place: PagePlace | null = null;
  private creation: Promise<void> | null = null;
  /** Of the last address: false when the page stays as it was. Never rejects. */
  private arrival = Promise.resolve(true);
  /** This client has asked for it, and the shell has not answered. */
  isTakingKeyboard = false;
  private isVisible = false;
  /** The keyboard was to go to the page before that has come into view, unless the user goes on elsewhere. */
  private awaitsView: (() => boolean) | null = null;
  private isClosed = false;
  private isDiscarded = false;
  private bounds = "";
  private answerTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly browserTabId: string,
    readonly page: WebPage,
    private readonly findPlace: () => Promise<PagePlace>,
    private readonly line: EngineLine,
    private readonly bridge: Pick<BrowserBridge, "getZoom" | "routeTabKey" | "setBounds">,
  ) {}

  /** Makes the page, once. Never rejects: the tab shows why there is none. */
  open(): Promise<void> {
    this.creation ??= this.create();
    return this.creation;
  }

  async close(): Promise<void> {
    this.isClosed = true;
    await this.creation;
    if (!this.page.isLive && !this.isDiscarded) return;
    this.page.update({ isLive: false });
    await this.run("lifecycle.destroy");
  }

  /** The engine keeps the tab, and where it has been, for when it is opened again. */
  async discard(): Promise<void> {
    if (!this.page.isLive) return;
    await this.run("lifecycle.discard");
    this.isDiscarded = true;
    this.creation = null;
    this.page.update({ isLive: false });
  }

  setBounds(bounds: PanelRect) {
    const place = JSON.stringify(bounds);
    if (place === this.bounds) return;
    this.bounds = place;
    void this.bridge.setBounds({ tabId: this.browserTabId, bounds });
  }

  setVisible(isVisible: boolean) {
    if (isVisible === this.isVisible) return;
    this.isVisible = isVisible;
    if (this.page.isLive) this.act(isVisible ? "lifecycle.show" : "lifecycle.hide");
    const isAwaited = isVisible && this.awaitsView?.();
    this.awaitsView = null;
    if (isAwaited) this.takeKeyboard(this.run("lifecycle.focus"));
  }

  /** Unless what it belongs to is out of view by now. */
  showAgain() {
    if (this.isVisible) this.act("lifecycle.show");
  }

  navigate(url: string, isRetry = false) {
    const { page } = this;
    page.beginLoading();
    this.awaitAnswer();
    this.arrival = Promise.resolve(true);
    if (!page.isLive) return void this.openAt(url);
    const input = { url, waitUntil: "commit", isRetry };
    const arrival: Promise<boolean> = this.run("navigation.navigate", input).then(
      () => true,
      async () => {
        if (this.arrival !== arrival) return false;
        // The user may have gone on in the page that still shows.
        this.stopAwaitingAnswer();
        await this.askWhetherLoading("lifecycle.status");
        return false;
      },
    );
    this.arrival = arrival;
  }

  /**
   * A machine nearby, or a network that asks for a sign-in, often has no https. Where the site was only slow, that is
   * tried once more.
   */
  loadAsGiven() {
    const { given, navigationGeneration } = this.page;
    if (given?.generation === navigationGeneration - 1) this.swapAddress(given);
  }

  /** The network is back. What a form has led to would send that again, and waits for the user. */
  async retry(): Promise<void> {
    if (!this.page.isLive || !this.page.failure?.isServerMissing) return;
    const status = await this.run<EngineTabStatus>("lifecycle.status").catch(() => null);
    if (!status?.failure || status.isPosted) return;
    this.page.beginLoading();
    this.act("navigation.reload", { discard: true, isRetry: true });
  }

  stop() {
    void this.askWhetherLoading("navigation.stop");
  }

  /** The keyboard goes to the document that is on its way. What was typed for that is not for the one that stays. */
  async focus(noteMissing: () => void): Promise<void> {
    const before = focusedElement();
    const isStillMeant = () => focusedElement() === before || isWithPage();
    await this.open();
    const { arrival } = this;
    const hasCome = await arrival;
    if (!hasCome && arrival === this.arrival) {
      this.arrival = Promise.resolve(true);
      noteMissing();
    }
    this.awaitsView = this.isVisible ? null : isStillMeant;
    if (this.isVisible && isStillMeant()) this.takeKeyboard(this.run("lifecycle.focus"));
  }

  /** To what Tab would reach next in it, or to the last thing. */
  stepInto(isBackwards: boolean) {
    const request = { tabId: this.browserTabId, shift: isBackwards };
    this.takeKeyboard(this.bridge.routeTabKey(request));
  }

  /** For what tells of itself by events, a refusal included. */
  act(operation: string, input?: object) {
    this.run(operation, input).catch(() => {});
  }

  async run<Value = undefined>(operation: string, input?: object): Promise<Value> {
    const { browserTabId, place, page } = this;
    if (!place) throw new Error("This page is not open.");
    const generation = page.navigationGeneration;
    return this.line.run(operation, { browserTabId, place, generation }, input);
  }

  private swapAddress(given: NonNullable<WebPage["given"]>) {
    const isHttpsNext = given.swaps++ % 2 === 1;
    this.navigate(isHttpsNext ? upgradeToHttps(given.url) : new URL(given.url).href, true);
  }

  /**
   * A network that wants a sign-in first may swallow https without a word, and the firewall of a slow site all but that.
   * So https has the last turn, and all the time that it needs.
   */
  private awaitAnswer() {
    const { page } = this;
    const { given } = page;
    this.stopAwaitingAnswer();
    if (!given || given.swaps > 1) return;
    const timer = setTimeout(
      async () => {
        // The user may be signing in to a proxy.
        const question = await this.run("host.question").catch(() => null);
        const isStillAwaited = page.isLoading && page.navigationGeneration === given.generation;
        if (this.answerTimer !== timer || !isStillAwaited || this.isClosed) return;
        if (question) return this.awaitAnswer();
        this.swapAddress(given);
      },
      answerMs[given.swaps === 0 ? "https" : "given"],
    );
    this.answerTimer = timer;
  }

  private stopAwaitingAnswer() {
    clearTimeout(this.answerTimer);
    this.answerTimer = undefined;
  }

  /** No event tells of a load that has not begun, as for an address that no page can have. */
  private async askWhetherLoading(operation: "lifecycle.status" | "navigation.stop") {
    const status = await this.run<EngineTabStatus>(operation).catch(() => null);
    if (status) this.page.update({ isLoading: status.loading });
  }

  private takeKeyboard(request: Promise<void>) {
    this.isTakingKeyboard = true;
    const end = () => {
      this.isTakingKeyboard = false;
    };
    request.then(end, end);
  }

  /** The page may be on its way already, or known to the engine, with another address. */
  private async openAt(url: string): Promise<void> {
    const { page } = this;
    const { addresses = [], position = -1 } = page.history ?? {};
    const passed = addresses.slice(0, position + 1);
    page.update({ url, history: { addresses: [...passed, url], position: passed.length } });
    await this.open();
    const opened = URL.parse(withoutLogin(url));
    if (page.isLive && URL.parse(page.url)?.href !== opened?.href) this.navigate(url);
  }

  private async create(): Promise<void> {
    const { browserTabId, page } = this;
    if (!page.isBlank) page.beginLoading();
    try {
      const place = await this.line.prepare(browserTabId, await this.findPlace());
      this.place = place;
      const { url, history, isByAgent, zoomLevel } = page;
      const input = { url: url || blankPage, history, isByAgent, zoomLevel };
      this.adopt(await this.line.create(browserTabId, place, input));
      this.awaitAnswer();
    } catch (error) {
      this.creation = null;
      page.fail({
        isServerMissing: false,
        message: failureText(error, t`The page can't be opened.`),
      });
    }
  }

  private adopt({
    url,
    title,
    loading,
    canGoBack,
    canGoForward,
    navigationGeneration,
    failure,
  }: EngineTabStatus) {
    const isLive = true;
    this.isDiscarded = false;
    this.page.update({
      isLive,
      url,
      // A tab of an earlier start has its title before its page has come.
      title: title || this.page.title,
      isLoading: loading,
      canGoBack,
      canGoForward,
      navigationGeneration,
    });
    // Known already where this client has loaded anew.
    if (failure) this.page.fail(toLoadFailure(failure));
    if (!this.isClosed) this.showAgain();
    // It may have been open before this client was loaded.
    this.bridge.getZoom({ tabId: this.browserTabId }).then(
      (zoomLevel) => this.page.update({ zoomLevel }),
      () => {},
    );
  }
}

/** The address field may hand the focus on to the page's place only now. */
function isWithPage(): boolean {
  return isFocusNowhere() || isPagePlace(document.activeElement);
}

function focusedElement(): Element | null | undefined {
  return globalThis.document?.activeElement;
}
