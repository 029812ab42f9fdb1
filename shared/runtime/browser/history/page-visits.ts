import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { EngineEventPayloads } from "../../../types/browser-engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { Timer } from "../../ground/stores/timer.ts";
import type { Visit, VisitTransition } from "./recorded-history.ts";

/** By then a page has its title, and has led on where it only leads elsewhere. */
const restMs = 500;
const maxLoadMs = 10_000;
/** Some pages find their name late. */
const lateNameMs = 5_000;

type Arrival = Pick<EngineEventPayloads["navigation_committed"], "url" | "isByItself" | "isReturn">;

interface Stay extends Visit {
  browserTabId: string;
  userId: string | undefined;
  arrivedAt: number;
  isWritten: boolean;
  /** When it was written, and under which address. A name that comes soon after that is still its own. */
  noted?: { url: string; at: number };
  timer: Timer;
}

/** Notes in the history where the pages of a window have been. */
export class PageVisits {
  /** By tab, the last one. */
  private readonly stays = new Map<string, Stay>();
  private readonly marks = new Map<string, VisitTransition>();
  /** Where tabs were when their pages were last open. */
  private readonly resumed = new Map<string, string>();
  /** Tabs that load, and whether the new document has come. */
  private readonly loading = new Map<string, { hasArrived: boolean }>();

  constructor(
    private readonly runtime: AppRuntime,
    /** Null for a page that leaves no trace. */
    private readonly spaceOf: (browserTabId: string) => string | null,
  ) {}

  follow(bridge: BrowserBridge): Disposer {
    const disposers = [
      bridge.onNavigated(({ tabId, ...arrival }) => this.arrive(tabId, arrival)),
      bridge.onLoadingChanged(({ tabId, loading }) => {
        if (loading) this.loading.set(tabId, { hasArrived: false });
        else this.loading.delete(tabId);
      }),
      bridge.onLoadFailed(({ tabId }) => this.forget(tabId)),
      bridge.onTitleChanged(({ tabId, title }) => this.describe(tabId, { title })),
      bridge.onFaviconChanged(({ tabId, favicon }) =>
        this.describe(tabId, { faviconUrl: favicon }),
      ),
    ];
    return () => {
      for (const dispose of disposers) dispose();
      for (const browserTabId of [...this.stays.keys()]) this.forget(browserTabId);
    };
  }

  /** Says how the tab comes to its next address. */
  mark(browserTabId: string, transition: VisitTransition) {
    this.marks.set(browserTabId, transition);
  }

  /** The program opens a page again that the tab had before, which is no visit. Null when the user wants it. */
  resume(browserTabId: string, url: string | null) {
    if (url) this.resumed.set(browserTabId, url);
    else this.resumed.delete(browserTabId);
  }

  /** The tab closes. */
  end(browserTabId: string) {
    const stay = this.stays.get(browserTabId);
    if (stay) this.write(stay);
    this.forget(browserTabId);
    this.marks.delete(browserTabId);
    this.resumed.delete(browserTabId);
    this.loading.delete(browserTabId);
  }

  private arrive(browserTabId: string, { url, isByItself, isReturn }: Arrival) {
    const loading = this.loading.get(browserTabId);
    const isNewDocument = loading?.hasArrived === false;
    if (loading) loading.hasArrived = true;
    const last = this.stays.get(browserTabId);
    const looks = isNewDocument ? { title: null, faviconUrl: null } : {};
    if (isByItself) {
      // It is the same visit, which only ends elsewhere when that happens at once.
      if (last) Object.assign(last, looks, { url });
      return;
    }
    if (last) this.write(last);
    const marked = isReturn ? "back_forward" : this.marks.get(browserTabId);
    this.marks.delete(browserTabId);
    this.forget(browserTabId);
    const isResumed = this.resumed.get(browserTabId) === url;
    this.resumed.delete(browserTabId);
    const spaceId = this.spaceOf(browserTabId);
    if (!spaceId) return;
    const stay: Stay = {
      title: last?.title,
      faviconUrl: last?.faviconUrl,
      ...looks,
      url,
      transition: marked ?? (last?.url === url ? "reload" : "link"),
      browserTabId,
      spaceId,
      userId: this.runtime.session.user?.id,
      arrivedAt: Date.now(),
      isWritten: isResumed,
      timer: new Timer(),
    };
    this.stays.set(browserTabId, stay);
    if (!isResumed) this.writeAtRest(stay);
  }

  private writeAtRest(stay: Stay) {
    stay.timer.start(restMs, () => {
      const isLate = Date.now() - stay.arrivedAt >= maxLoadMs;
      if (this.loading.has(stay.browserTabId) && !isLate) return this.writeAtRest(stay);
      this.write(stay);
      stay.noted = { url: stay.url, at: Date.now() };
    });
  }

  /** Nobody waits for it, so a failure is no news either. */
  private write(stay: Stay) {
    if (stay.isWritten) return;
    stay.isWritten = true;
    if (this.isOwn(stay)) this.runtime.browserHistory.recordVisit(stay).catch(() => {});
  }

  private isOwn({ userId }: Stay): boolean {
    return userId === this.runtime.session.user?.id;
  }

  private describe(browserTabId: string, looks: Pick<Visit, "title" | "faviconUrl">) {
    const stay = this.stays.get(browserTabId);
    if (!stay) return;
    Object.assign(stay, looks);
    const { noted } = stay;
    if (!noted || Date.now() - noted.at > lateNameMs) return;
    // Some sites name their next page before they go there, which ends this.
    stay.timer.restart(restMs, () => {
      if (stay.url === noted.url && this.isOwn(stay))
        this.runtime.browserHistory.renamePage(stay).catch(() => {});
    });
  }

  private forget(browserTabId: string) {
    this.stays.get(browserTabId)?.timer.stop();
    this.stays.delete(browserTabId);
  }
}
