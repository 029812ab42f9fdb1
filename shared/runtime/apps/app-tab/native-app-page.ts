import { autorun, runInAction } from "mobx";
import type {
  AppViewEvent,
  AppViewPlace,
  AppViewState,
  AppViewsBridge,
} from "../../../types/app-view.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { AppPageHost, AppWebView } from "./app-web-view.ts";

/** The app whose page it is. */
export interface AppPageOwner {
  readonly name: string;
  readonly partition: string;
  /** The keys of the program are for the tab then. */
  activatePane(): void;
}

/** A page that fails again so soon would only fail once more. */
const recoveryIntervalMs = 30_000;

/**
 * The page of an app in a view of the desktop program, above this page. The view belongs to the tab, not to what draws
 * the tab: the page goes on while something else shows, and while this page loads anew.
 */
export class NativeAppPage implements AppPageHost {
  /** What it was sent to last; null without a view. */
  private shown: { url: string; pageKey: number } | null = null;
  private place = "";
  private isVisible = false;
  private recoveredAt = 0;
  private readonly disposers = new Disposers();

  constructor(
    private readonly views: AppViewsBridge,
    private readonly tabId: string,
    private readonly view: AppWebView,
    private readonly owner: AppPageOwner,
  ) {}

  /** Another `pageKey` stands for a page that is loaded anew, wherever the last one has got to. */
  open(url: string, pageKey: number) {
    const { owner, shown, tabId, views } = this;
    const page = { url, pageKey };
    this.shown = page;
    if (shown?.pageKey === pageKey && isSameDocument(shown.url, url)) return;
    this.view.open(url, this);
    if (shown) return void views.loadURL({ tabId, url });

    this.disposers.add(views.onEvent((event) => event.tabId === tabId && this.receive(event)));
    void views.createView({ tabId, url, partition: owner.partition }).then((answer) => {
      if (answer.ok && answer.state && this.shown === page) this.resume(answer.state);
    });
    this.disposers.add(autorun(() => void views.setName({ tabId, name: owner.name })));
  }

  close() {
    if (!this.shown) return;
    this.forget();
    void this.views.destroyView({ tabId: this.tabId });
  }

  /** The page goes on out of sight, for whoever opens its tab again. */
  leave() {
    this.setVisible(false);
    this.forget();
  }

  private forget() {
    this.shown = null;
    this.place = "";
    this.isVisible = false;
    this.disposers.dispose();
    this.view.reset();
  }

  /** A link may have led to another site, from which nothing else leads back. */
  reload() {
    const { shown, tabId, view, views } = this;
    const isElsewhere = shown && view.currentUrl && !isSameSite(view.currentUrl, shown.url);
    if (isElsewhere) void views.loadURL({ tabId, url: shown.url });
    else void views.reload({ tabId });
  }

  stop() {
    void this.views.stop({ tabId: this.tabId });
  }

  /** The shell gives the keyboard to the page of the tab that the user is in. */
  focus() {
    this.owner.activatePane();
    void window.tovane?.focus?.writeOn(null);
  }

  openDevTools() {
    void this.views.openDevTools({ tabId: this.tabId });
  }

  setBounds(bounds: AppViewPlace) {
    const place = JSON.stringify(bounds);
    if (!this.shown || place === this.place) return;
    this.place = place;
    void this.views.resize({ tabId: this.tabId, bounds });
  }

  setVisible(isVisible: boolean) {
    if (!this.shown || isVisible === this.isVisible) return;
    this.isVisible = isVisible;
    const { tabId } = this;
    void (isVisible ? this.views.showView({ tabId }) : this.views.hideView({ tabId }));
  }

  private receive(event: AppViewEvent) {
    runInAction(() => {
      if (event.kind === "focus") this.owner.activatePane();
      this.view.handleEvent(event);
      if (event.kind === "did-fail-load") this.recover();
    });
  }

  private recover() {
    const { view } = this;
    if (view.loadStatus !== "error" || Date.now() - this.recoveredAt < recoveryIntervalMs) return;
    this.recoveredAt = Date.now();
    view.reload();
  }

  /** The view was there before this page, which has missed how it got there. */
  private resume({ url, title, isLoading, failure, isDevToolsOpen }: AppViewState) {
    const { view } = this;
    if (url) view.handleEvent({ kind: "url-updated", payload: { url } });
    view.handleEvent({ kind: "page-title-updated", payload: { title } });
    if (isDevToolsOpen) view.handleEvent({ kind: "devtools-opened" });
    if (failure) {
      view.handleEvent(failure);
      if (failure.kind === "did-fail-load") this.recover();
    } else if (!isLoading) view.handleEvent({ kind: "did-finish-load" });
    // Nobody knows any more whether something was typed there.
    view.noteUse();
  }
}

function isSameSite(address: string, other: string): boolean {
  return new URL(address).origin === new URL(other).origin;
}

/** The address of a preview gets a new token now and then, which opens no other page. */
function isSameDocument(address: string, other: string): boolean {
  const [url, otherUrl] = [new URL(address), new URL(other)];
  url.search = "";
  otherUrl.search = "";
  return url.href === otherUrl.href;
}
