import { STATUS_CODES } from "node:http";
import type { Protocol } from "devtools-protocol";
import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import { fromPageUrl, toPageUrl } from "#shared/url/scheme-url.ts";
import { withoutLogin } from "#shared/url/without-login.ts";
import type { PageHistory as History, LoadError, PageEvents } from "../../contract.ts";
import { abortedLoad, checkAddress, loadError, sourceScheme } from "../../load-error.ts";
import type { FramePresses } from "../keys/frame-presses.ts";
import type { HostPageLink } from "../windows/host-page-link.ts";
import type { BesideWorld } from "./beside-world.ts";
import type { LeaveQuestions } from "./leave-questions.ts";
import { PageHistory } from "./page-history.ts";

type NavigationStart = Protocol.Page.FrameStartedNavigatingEvent;

interface LoadingPage {
  fire<Name extends keyof PageEvents>(name: Name, ...values: PageEvents[Name]): void;
  readonly target: { session: Promise<DevToolsSession> };
  readonly presses: FramePresses;
  readonly leaving: LeaveQuestions;
  readonly beside: Pick<BesideWorld, "setAutomated">;
  readonly place: { window: { link: Pick<HostPageLink, "evaluate"> } };
}

/** A call of `loadURL` that has not been answered. */
interface PendingLoad {
  url: string;
  /** Known once Chromium has an answer from the server, or none. */
  loader?: string;
  isByOpener?: boolean;
  /** It is one of these. */
  history?: History;
  errorCode?: string;
  resolve(): void;
  reject(error: LoadError): void;
}

export interface LoadFailure {
  url: string;
  errno: number;
  code: string;
}

const withoutHash = (url: string) => url.replace(/#.*$/s, "");

/** What a page shows and loads, told in the order in which a page's owner expects it. */
export class PageLoads {
  url = "";
  isErrorPage = false;
  history = new PageHistory();
  /** Where the page's first load comes from. */
  openerAddress: string | undefined;
  /** It is the opener's wish, not the program's: by that Chromium chooses the cookies that go along. */
  isByOpener = false;
  /** Of the document that was asked for last. */
  startedLoader = "";
  private readonly loadingFrames = new Set<string>();
  private mainFrame = "";
  private pending: PendingLoad | null = null;
  private lastFailure: LoadFailure | null = null;
  /** Loads that the program has begun itself are no question to it. */
  private expectedUrl: string | null = null;
  private isMoving = false;
  private showsSource = false;
  private loadedLoader = "";
  private currentLoader = "";
  /** The address that has been reached but not been told yet. */
  private arrivedUrl: string | null = null;
  /** Documents that were asked for by "POST". Back may lead to one without a request. */
  private readonly postedLoaders = new Set<string>();
  private heldStart: NavigationStart | null = null;
  private refusedUrl: string | null = null;
  /** Set while another document is on its way, and has not yet taken the place of this one. */
  private departure: symbol | null = null;
  private arrivalTasks: (() => void)[] = [];

  constructor(private readonly page: LoadingPage) {}

  /** Not while Chromium puts another document in the place of this one. */
  betweenDocuments(run: () => void) {
    if (this.departure) this.arrivalTasks.push(run);
    else run();
  }

  /** The first address, when it has been named already. */
  get nextUrl(): string | null {
    return this.pending?.url ?? null;
  }

  /** Where the page is to be when it is made anew: an address that is on its way counts as reached. */
  get destination(): { history: History; url: string } {
    const { departure, pending, url } = this;
    const history = this.history.all;
    if (!pending || !departure || pending.loader === this.currentLoader) return { history, url };
    const addresses = [...history.addresses.slice(0, history.position + 1), pending.url];
    const next = pending.history ?? { addresses, position: addresses.length - 1 };
    return { history: next, url: pending.url };
  }

  /** No document has come yet, and the first is on its way. */
  get isBeginning(): boolean {
    return this.departure !== null && this.url === "";
  }

  get isPosted(): boolean {
    return this.postedLoaders.has(this.currentLoader);
  }

  get isLoading(): boolean {
    return this.loadingFrames.size > 0;
  }

  get isLoadingMainFrame(): boolean {
    return this.loadingFrames.has(this.mainFrame);
  }

  /** The page shows an empty document by now, of which nobody needs to hear. */
  follow(session: DevToolsSession, mainFrame: string) {
    this.mainFrame = mainFrame;
    // The frames of the page before never tell that they have stopped.
    this.loadingFrames.clear();
    this.currentLoader = "";
    this.history = new PageHistory();
    session.on("Page.frameStartedNavigating", (event) => this.start(event));
    this.page.leaving.follow(session);
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      const hasCome = frameId !== mainFrame || this.startedLoader === this.currentLoader;
      if (hasCome) this.stopFrame(frameId);
      else void this.stopWithoutDocument(this.startedLoader);
    });
    session.on("Page.frameDetached", ({ frameId }) => this.stopFrame(frameId));
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === mainFrame) this.arrive(frame);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url, navigationType }) => {
      if (frameId !== mainFrame) return;
      // A site that names the address itself wants no form sent again, and Chromium sends none.
      if (navigationType === "historyApi") this.postedLoaders.delete(this.currentLoader);
      // Such a navigation makes no request, so nobody has asked whether it was expected.
      const isExpected = this.isExpected(url);
      if (isExpected) this.expectedUrl = null;
      this.isMoving = false;
      this.url = withoutLogin(fromPageUrl(url));
      // Whoever has asked for another document waits for that.
      const isPressed = this.page.presses.leadTo() && this.departure === null;
      this.page.fire("did-navigate-in-page", this.url, isExpected || isPressed);
      this.history.read(session);
    });
    session.on("Page.domContentEventFired", () => {
      if (!this.currentLoader) return;
      this.tellArrival(0);
      this.history.read(session);
      if (!this.isErrorPage) this.page.fire("dom-ready");
    });
    session.on("Page.loadEventFired", () => {
      if (this.isErrorPage || !this.currentLoader) return;
      this.loadedLoader = this.currentLoader;
      this.page.fire("did-finish-load");
      this.settle();
    });
  }

  /** Another site learns the origin of the `referrer` alone. */
  async load(url: string, referrer?: string): Promise<void> {
    this.pending?.reject(abortedLoad());
    const pageUrl = toPageUrl(url);
    checkAddress(pageUrl);
    return this.begin(pageUrl, { referrer });
  }

  private async begin(
    pageUrl: string,
    { showsSource = false, referrer }: { showsSource?: boolean; referrer?: string } = {},
  ): Promise<void> {
    this.showsSource = showsSource;
    const ended = new Promise<void>((resolve, reject) => {
      this.pending = { url: pageUrl, resolve, reject };
    });
    // It can fail before anybody waits for it.
    ended.catch(() => {});
    const { pending } = this;
    // As Chromium will write it: a typed address may lack its last slash.
    this.expectedUrl = withoutHash(new URL(pageUrl).href);
    this.lastFailure = null;
    this.departure = Symbol();
    const session = await this.page.target.session;
    if (pending !== this.pending) return ended;
    if (pending && this.isByOpener) {
      this.isByOpener = false;
      pending.isByOpener = true;
      // The empty document that does it has the opener's origin.
      session.tell("Runtime.evaluate", {
        expression: `location.replace(${JSON.stringify(pageUrl)})`,
      });
      return ended;
    }
    const address = showsSource ? sourceScheme + pageUrl : pageUrl;
    const referrerPolicy = "strictOriginWhenCrossOrigin";
    const from = referrer ?? this.openerAddress;
    this.openerAddress = undefined;
    session.send("Page.navigate", { url: address, referrer: from, referrerPolicy }).then(
      ({ errorText, loaderId }) => {
        if (errorText || !loaderId) this.stay();
        if (!pending) return;
        if (errorText) pending.errorCode = errorText.replace("net::", "");
        else if (loaderId) pending.loader = loaderId;
        else pending.resolve();
        this.settle();
      },
      // The page is gone, or Chromium refuses the address before it tries.
      () => {
        this.stay();
        pending?.reject(loadError(-300, "ERR_INVALID_URL"));
      },
    );
    return ended;
  }

  /** `url` is what the page shows by now, if that differs. */
  async restore(history: History, url = history.addresses[history.position] ?? ""): Promise<void> {
    const isSource = /^view-source:https?:/.test(url);
    const loaded = isSource
      ? this.begin(url.slice(sourceScheme.length), { showsSource: true })
      : this.load(url);
    if (this.pending) this.pending.history = history;
    await this.page.target.session;
    this.history.goOnFrom(history);
    await loaded.catch((error: LoadError) => {
      if (error.errno === abortedLoad().errno) this.history.forget(history);
      throw error;
    });
  }

  /** Events tell how it went. */
  async move(steps: -1 | 1) {
    this.isMoving = true;
    try {
      const address = this.history.addressAt(steps);
      const hasMoved = await this.history.move(await this.page.target.session, steps);
      if (hasMoved) this.showsSource = address.startsWith(sourceScheme);
      if (hasMoved) return;
      const beyond = this.history.beyond(steps);
      if (beyond) await this.restore(beyond);
    } catch {
      // The page is gone, or already leaves for elsewhere.
    }
    this.isMoving = false;
  }

  /** The program loads the same document again by other means. */
  expectReload() {
    this.isMoving = true;
  }

  /** Asks whether a document may be opened, unless the program itself wants it. */
  isPrevented(pageUrl: string, frame: string | null, frameUrl: string): boolean {
    const isMainFrame = frame === null;
    const isWanted = isMainFrame && this.isExpected(pageUrl);
    const isPrevented =
      !isWanted &&
      this.page.leaving.asksToLeave(fromPageUrl(pageUrl), frame, fromPageUrl(frameUrl));
    if (!isMainFrame) return isPrevented;
    this.isMoving = false;
    this.expectedUrl = null;
    if (isPrevented) this.refuse(pageUrl);
    else this.tellHeldStart();
    return isPrevented;
  }

  /** What the page itself has begun has never been a load then. */
  refuse(pageUrl: string) {
    this.refusedUrl = pageUrl;
    this.heldStart = null;
  }

  /** Where a server leads on after a form, the last request counts. */
  noteMethod(method: string) {
    if (method === "POST") this.postedLoaders.add(this.startedLoader);
    else this.postedLoaders.delete(this.startedLoader);
  }

  fail(failure: LoadFailure, isMainFrame: boolean) {
    const { errno, code, url } = failure;
    if (isMainFrame && url === this.refusedUrl) {
      this.refusedUrl = null;
      return;
    }
    if (isMainFrame) this.lastFailure = failure;
    if (isMainFrame && this.pending?.isByOpener) {
      this.pending.errorCode = code;
      this.stay();
    }
    // Chromium may tell of the failure before it has put its error in the document's place.
    if (isMainFrame && code !== "ERR_ABORTED") this.isErrorPage = true;
    this.page.fire("did-fail-load", errno, code, withoutLogin(fromPageUrl(url)), isMainFrame);
    this.settle();
  }

  /** The page's first words, which also hold the server's answer. */
  tellArrival(status: number) {
    this.history.hearDocument();
    if (this.arrivedUrl === null) return;
    this.arrivedUrl = null;
    const shown = status || 200;
    this.page.fire("did-navigate", this.url, shown, STATUS_CODES[shown] ?? "");
  }

  end() {
    this.loadingFrames.clear();
    this.pending?.reject(abortedLoad());
    this.pending = null;
  }

  private isExpected(pageUrl: string): boolean {
    return this.isMoving || this.expectedUrl === withoutHash(pageUrl);
  }

  /** What the page itself begins may still be refused, and then it has never been a load. */
  private start(event: NavigationStart) {
    const mayBeRefused =
      event.frameId === this.mainFrame &&
      event.navigationType === "differentDocument" &&
      /^https?:/.test(event.url) &&
      !this.isExpected(event.url);
    if (event.frameId === this.mainFrame) {
      this.startedLoader = event.loaderId;
      this.page.leaving.begin(mayBeRefused ? event.loaderId : null);
    }
    this.page.leaving.forgetObjection(event.frameId);
    if (mayBeRefused) this.heldStart = event;
    else this.tellStart(event);
  }

  private tellHeldStart() {
    if (this.heldStart) this.tellStart(this.heldStart);
    this.heldStart = null;
  }

  private tellStart({ frameId, navigationType }: NavigationStart) {
    const isSameDocument = /samedocument/i.test(navigationType);
    const isMainFrame = frameId === this.mainFrame;
    if (!isSameDocument) {
      if (!this.isLoading) this.page.fire("did-start-loading");
      this.loadingFrames.add(frameId);
      if (isMainFrame) {
        this.departure = Symbol();
        this.history.start(navigationType);
        this.page.beside.setAutomated(!this.page.presses.isByUser);
      }
    }
    this.page.fire("did-start-navigation", { isMainFrame, isSameDocument });
  }

  private stopFrame(frameId: string) {
    // The document before may have stopped to make room for what was asked for.
    const isAsking = this.pending !== null && this.pending.loader === undefined;
    if (frameId === this.mainFrame && !isAsking) this.stay();
    if (this.loadingFrames.delete(frameId) && !this.isLoading) this.page.fire("did-stop-loading");
  }

  /** Why nothing has come, the window's page may be about to tell. No error stands anywhere for it. */
  private async stopWithoutDocument(loader: string) {
    await this.page.place.window.link.evaluate("0").catch(() => {});
    if (loader !== this.startedLoader) return;
    const isRefused = this.lastFailure && this.lastFailure.code !== "ERR_ABORTED";
    if (isRefused && loader !== this.currentLoader) this.isErrorPage = false;
    this.stopFrame(this.mainFrame);
  }

  private stay() {
    this.departure = null;
    for (const run of this.arrivalTasks.splice(0)) run();
  }

  /** While a new document is still busy with its beginning, Chromium drops the keys that it gives it. */
  private async settleIn() {
    const { departure } = this;
    const session = await this.page.target.session.catch(() => null);
    await session?.send("Runtime.evaluate", { expression: "0" }).catch(() => {});
    if (departure === this.departure) this.stay();
  }

  private arrive(frame: Protocol.Page.Frame) {
    this.tellHeldStart();
    void this.settleIn();
    this.page.presses.forget();
    this.page.leaving.arrive();
    // A document that the history has kept comes back without a request.
    this.isMoving = false;
    this.currentLoader = frame.loaderId;
    this.isErrorPage = frame.unreachableUrl !== undefined;
    if (this.pending?.isByOpener && !this.isErrorPage) this.pending.loader = frame.loaderId;
    const pageUrl = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? "");
    const url = withoutLogin(fromPageUrl(pageUrl));
    this.url = this.showsSource ? sourceScheme + url : url;
    this.arrivedUrl = this.isErrorPage ? null : this.url;
    this.history.arrive();
  }

  private settle() {
    const { pending, lastFailure } = this;
    if (!pending) return;
    if (pending.loader && pending.loader === this.loadedLoader) pending.resolve();
    // Of some loads that Chromium refuses there is no other word.
    else if (pending.errorCode === "ERR_ABORTED") pending.reject(abortedLoad());
    else if (!pending.errorCode || pending.errorCode !== lastFailure?.code) return;
    else pending.reject(loadError(lastFailure.errno, lastFailure.code));
    this.pending = null;
  }
}
