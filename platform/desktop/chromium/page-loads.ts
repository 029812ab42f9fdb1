import { STATUS_CODES } from "node:http";
import type { Protocol } from "devtools-protocol";
import { fromPageUrl, toPageUrl } from "#shared/url/scheme-url.ts";
import type { LoadError, PageEvents } from "../contract.ts";
import { abortedLoad, loadError } from "../load-error.ts";
import type { DevToolsSession } from "./devtools.ts";

interface LoadingPage {
  fire<Name extends keyof PageEvents>(name: Name, ...values: PageEvents[Name]): void;
  readonly target: { session: Promise<DevToolsSession> };
}

/** A call of `loadURL` that has not been answered. */
interface PendingLoad {
  url: string;
  /** Known once Chromium has an answer from the server, or none. */
  loader?: string;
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
  private readonly loadingFrames = new Set<string>();
  private mainFrame = "";
  private pending: PendingLoad | null = null;
  private lastFailure: LoadFailure | null = null;
  /** Loads that the program has begun itself are no question to it. */
  private expectedUrl: string | null = null;
  private isMoving = false;
  private movedSteps = 0;
  private loadedLoader = "";
  private currentLoader = "";
  private isErrorPage = false;
  private hasHistory = false;
  /** The address that has been reached but not been told yet. */
  private arrivedUrl: string | null = null;
  private history = { position: -1, length: 0 };
  /** How far the document that comes next lies from the shown one; null for a new address. */
  private steps: number | null = null;

  constructor(private readonly page: LoadingPage) {}

  /** The first address, when it has been named already. */
  get nextUrl(): string | null {
    return this.pending?.url ?? null;
  }

  get isLoading(): boolean {
    return this.loadingFrames.size > 0;
  }

  get isLoadingMainFrame(): boolean {
    return this.loadingFrames.has(this.mainFrame);
  }

  canMove(steps: -1 | 1): boolean {
    const position = this.history.position + steps;
    return position >= 0 && position < this.history.length;
  }

  /** The page shows an empty document by now, of which nobody needs to hear. */
  follow(session: DevToolsSession, mainFrame: string) {
    this.mainFrame = mainFrame;
    this.currentLoader = "";
    session.on("Page.frameStartedNavigating", (event) => this.start(event));
    session.on("Page.frameStoppedLoading", ({ frameId }) => this.stopFrame(frameId));
    session.on("Page.frameDetached", ({ frameId }) => this.stopFrame(frameId));
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === mainFrame) this.arrive(frame);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId !== mainFrame) return;
      this.url = fromPageUrl(url);
      this.page.fire("did-navigate-in-page", this.url);
      this.readHistory(session);
    });
    session.on("Page.domContentEventFired", () => {
      if (!this.currentLoader) return;
      this.tellArrival(0);
      this.readHistory(session);
      if (!this.isErrorPage) this.page.fire("dom-ready");
    });
    session.on("Page.loadEventFired", () => {
      if (this.isErrorPage || !this.currentLoader) return;
      this.loadedLoader = this.currentLoader;
      this.page.fire("did-finish-load");
      this.settle();
    });
  }

  async load(url: string): Promise<void> {
    this.pending?.reject(abortedLoad());
    const pageUrl = toPageUrl(url);
    if (!URL.canParse(pageUrl)) throw loadError(-300, "ERR_INVALID_URL");
    const ended = new Promise<void>((resolve, reject) => {
      this.pending = { url: pageUrl, resolve, reject };
    });
    const { pending } = this;
    this.expectedUrl = withoutHash(pageUrl);
    this.lastFailure = null;
    const session = await this.page.target.session;
    if (pending !== this.pending) return ended;
    session.send("Page.navigate", { url: pageUrl }).then(
      ({ errorText, loaderId }) => {
        if (!pending) return;
        if (errorText) pending.errorCode = errorText.replace("net::", "");
        else if (loaderId) pending.loader = loaderId;
        else pending.resolve();
        this.settle();
      },
      // The page is gone, or Chromium refuses the address before it tries.
      () => pending?.reject(loadError(-300, "ERR_INVALID_URL")),
    );
    return ended;
  }

  /** Events tell how it went. */
  async move(steps: -1 | 1) {
    const session = await this.page.target.session;
    const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + steps];
    if (!entry) return;
    this.isMoving = true;
    this.movedSteps = steps;
    session.tell("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** The program loads the same document again by other means. */
  expectReload() {
    this.isMoving = true;
  }

  /** Asks whether a document may be opened, unless the program itself wants it. */
  isPrevented(pageUrl: string, isMainFrame: boolean, frameUrl: string): boolean {
    if (isMainFrame) {
      const isExpected = this.isMoving || this.expectedUrl === withoutHash(pageUrl);
      this.isMoving = false;
      this.expectedUrl = null;
      if (isExpected) return false;
    }
    return this.asksToLeave(fromPageUrl(pageUrl), isMainFrame, fromPageUrl(frameUrl));
  }

  asksToLeave(url: string, isMainFrame: boolean, frameUrl: string): boolean {
    let isPrevented = false;
    const prevent = () => {
      isPrevented = true;
    };
    const frame = { url: frameUrl };
    const details = { isMainFrame, isSameDocument: false, url, frame };
    this.page.fire("will-frame-navigate", details, prevent);
    if (isMainFrame) this.page.fire("will-navigate", url, prevent);
    return isPrevented;
  }

  fail(failure: LoadFailure, isMainFrame: boolean) {
    const { errno, code, url } = failure;
    if (isMainFrame) this.lastFailure = failure;
    this.page.fire("did-fail-load", errno, code, fromPageUrl(url), isMainFrame);
    this.settle();
  }

  /** The page's first words, which also hold the server's answer. */
  tellArrival(status: number) {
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

  private start({ frameId, navigationType }: Protocol.Page.FrameStartedNavigatingEvent) {
    const isSameDocument = /samedocument/i.test(navigationType);
    const isMainFrame = frameId === this.mainFrame;
    if (!isSameDocument) {
      if (!this.isLoading) this.page.fire("did-start-loading");
      this.loadingFrames.add(frameId);
      if (isMainFrame) {
        const isNew = navigationType === "differentDocument";
        this.steps = isNew ? null : navigationType.startsWith("history") ? this.movedSteps : 0;
        this.movedSteps = 0;
      }
    }
    this.page.fire("did-start-navigation", { isMainFrame, isSameDocument });
  }

  private stopFrame(frameId: string) {
    if (this.loadingFrames.delete(frameId) && !this.isLoading) this.page.fire("did-stop-loading");
  }

  private arrive(frame: Protocol.Page.Frame) {
    this.currentLoader = frame.loaderId;
    this.isErrorPage = frame.unreachableUrl !== undefined;
    this.url = fromPageUrl(frame.url + (frame.urlFragment ?? ""));
    this.arrivedUrl = this.isErrorPage ? null : this.url;
    const position = Math.max(0, this.history.position + (this.steps ?? 1));
    this.history = { position, length: this.steps === null ? position + 1 : this.history.length };
  }

  private async readHistory(session: DevToolsSession) {
    try {
      if (!this.hasHistory) await session.send("Page.resetNavigationHistory");
      this.hasHistory = true;
      const { currentIndex, entries } = await session.send("Page.getNavigationHistory");
      this.history = { position: currentIndex, length: entries.length };
    } catch {
      // The page is gone, or already leaves again.
    }
  }

  private settle() {
    const { pending, lastFailure } = this;
    if (!pending) return;
    if (pending.loader && pending.loader === this.loadedLoader) pending.resolve();
    else if (!pending.errorCode || pending.errorCode !== lastFailure?.code) return;
    else pending.reject(loadError(lastFailure.errno, lastFailure.code));
    this.pending = null;
  }
}
