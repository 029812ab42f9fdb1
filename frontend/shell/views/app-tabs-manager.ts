import type { WebContents } from "#platform/desktop/contract.ts";
import type { KeptPage } from "#shared/runtime/browser/page-scripts/page-forms.ts";
import { noteTypingScript } from "#shared/runtime/browser/page-scripts/signals-script.ts";
import type { AppViewAnswer, AppViewEvent } from "#shared/types/app-view.ts";
import type { NewTabRequest } from "#shared/types/browser-bridge.ts";
import { isTovaneOpenUrl } from "#shared/url/deep-link.ts";
import { parseUrl } from "#shared/url/own-addresses.ts";
import { PREVIEW_TOKEN_PARAM } from "#shared/url/preview-host.ts";
import { routeShellUrl } from "../links/url-routing.ts";
import type { Shell } from "../shell.ts";
import { saveDownloads } from "../windows/save-downloads.ts";
import { appHomeOf, setAppHome } from "./app-permissions.ts";
import { AppView } from "./app-view.ts";
import { ViewManager } from "./view-manager.ts";

export interface NewAppView {
  tabId?: string;
  url?: string;
  partition?: string;
}

/** The apps that a window shows, each in a view of its own. */
export class AppTabsManager extends ViewManager {
  private readonly appViews = new Map<string, AppView>();
  private readonly partitions = new Map<string, string | undefined>();
  /** What the tabs showed whose pages were given up. */
  private readonly discardedViews = new Map<string, NewAppView & { home: string }>();
  /** What was entered in pages that come from another window, until they have a view here. */
  private readonly arrivingPages = new Map<string, KeptPage>();

  constructor(shell: Shell) {
    super(shell, "app");
  }

  override close() {
    super.close();
    this.endAll();
  }

  /** For a window that closes, or whose user leaves. */
  endAll() {
    for (const tabId of [...this.views.keys()]) this.destroyView(tabId);
  }

  /** The view that the tab has already keeps its page, wherever that is by now. */
  createView({ tabId, url, partition }: NewAppView): AppViewAnswer {
    if (!tabId) return { ok: false, error: "tabId required" };
    this.ensureLiveView(tabId);
    const known = this.appViews.get(tabId);
    if (known) return { ok: true, state: known.state };
    const userId = this.shell.getAccountsRegistry().getUserForWindow(this.shellWindow.id);
    if (userId && partition) this.shell.userPartitions.note(userId, partition);
    const { window } = this.shellWindow;
    const options = {
      role: "app" as const,
      partition,
      besideScripts: [noteTypingScript],
      asksInPlace: true,
    };
    const view = this.shell.host.windows.createView(window, options);
    this.takeView(tabId, view);
    this.keepInPlace(tabId, view.page);
    view.page.on("filling-changed", (isFullScreen) => {
      this.setFilling(tabId, isFullScreen);
      const { browserTabs } = this.shellWindow;
      browserTabs.sendToRenderer("browser:onHtmlFullScreen", { tabId, isFullScreen });
    });
    setAppHome(this.shell, view.page, url ?? "");
    saveDownloads(view.page, window.page, this.shell);
    this.shell.appIdentities.stampRequests(view.page.session);
    const appView = new AppView(view, this.shell.clock, (report) =>
      this.tell({ tabId, ...report }),
    );
    this.appViews.set(tabId, appView);
    this.partitions.set(tabId, partition);
    const arriving = url ? withAccess(this.arrivingPages.get(tabId), url) : null;
    this.arrivingPages.delete(tabId);
    if (arriving) appView.enter(arriving);
    // How it goes is told by events.
    if (url) view.page.loadURL(arriving?.url ?? url).catch(() => {});
    // With a state, the client knows that somebody has used the page.
    const isUsed = arriving !== null && arriving.fields.length > 0;
    return isUsed ? { ok: true, state: appView.state } : { ok: true };
  }

  async asksBeforeLeaving(tabId: string, comesBack?: boolean): Promise<boolean> {
    return (await this.appViews.get(tabId)?.losesTyped(comesBack)) ?? false;
  }

  /** The names of the apps that would lose what was typed there. */
  async listTypedPages(): Promise<string[]> {
    const names = Array.from(this.appViews.values(), async (view) =>
      (await view.losesTyped()) ? [view.name] : [],
    );
    return (await Promise.all(names)).flat();
  }

  /** A link may have led to another site, so an address says whose page it is from now on. */
  async reload(tabId: string, url?: string) {
    const view = this.appViews.get(tabId);
    const page = this.views.get(tabId)?.page;
    if (url && page) setAppHome(this.shell, page, url);
    await (url ? view?.load(url) : view?.reload());
  }

  setName(tabId: string, name: string) {
    const view = this.appViews.get(tabId);
    if (view) view.name = name;
  }

  async readPage(tabId: string): Promise<KeptPage | null> {
    return (await this.appViews.get(tabId)?.read()) ?? null;
  }

  takeOverPage(tabId: string, page: KeptPage) {
    this.arrivingPages.set(tabId, page);
  }

  override showView(tabId: string) {
    this.ensureLiveView(tabId);
    super.showView(tabId);
  }

  /** A view keeps its page until its tab goes. */
  destroyView(tabId: string) {
    const view = this.releaseView(tabId);
    this.forgetTab(tabId);
    if (view && !view.page.isDestroyed()) view.page.close();
    this.discardedViews.delete(tabId);
    this.partitions.delete(tabId);
    if (this.appViews.delete(tabId)) this.tell({ tabId, kind: "destroyed" });
  }

  /** Ends the page, with all that was typed there. */
  discardView(tabId: string) {
    const view = this.views.get(tabId);
    if (!view) return;
    const { page } = view;
    const [url, home] = [page.getURL(), appHomeOf(page)];
    const partition = this.partitions.get(tabId);
    this.destroyView(tabId);
    this.discardedViews.set(tabId, { tabId, url, partition, home });
  }

  protected override colorBehind(tabId: string): string {
    return this.appViews.get(tabId)?.pageColor ?? super.colorBehind(tabId);
  }

  /** A page that was given up opens again where it was. */
  private ensureLiveView(tabId: string) {
    const discarded = this.discardedViews.get(tabId);
    if (!this.discardedViews.delete(tabId) || !discarded) return;
    this.createView(discarded);
    const page = this.views.get(tabId)?.page;
    // A link may have led to another site.
    if (page) setAppHome(this.shell, page, discarded.home);
  }

  /** Without a press, a page could open whatever it likes, as often as it likes. */
  private keepInPlace(tabId: string, page: WebContents) {
    const { browserTabs } = this.shellWindow;
    const { protocolScheme } = this.shell.environment;
    page.setWindowOpenHandler(({ url, isPressed, disposition, openerUrl }) => {
      const activate = disposition !== "background-tab";
      const request: NewTabRequest = { url, activate, sourceBrowserTabId: tabId };
      const isPage = /^https?:/.test(url) && routeShellUrl(url, protocolScheme) === "tab";
      if (isPressed && isPage) browserTabs.sendToRenderer("browser:onNewTabRequested", request);
      else if (isPressed) this.shellWindow._openUrl(url, page, openerUrl);
      return "deny";
    });
    page.on("will-frame-navigate", ({ url, isMainFrame, isPressed, frame }, prevent) => {
      const isOwnLink = isMainFrame && isTovaneOpenUrl(url);
      if (/^https?:/.test(url) && !isOwnLink) return;
      prevent();
      if (isPressed) this.shellWindow._openUrl(url, page, frame.url);
    });
  }

  private tell(event: AppViewEvent) {
    const { window } = this.shellWindow;
    if (!window.isDestroyed()) window.page.send("app:viewEvent", event);
  }
}

/** A page of the same app, with what lets the new one in. */
function withAccess(page: KeptPage | undefined, appUrl: string): KeptPage | null {
  const [place, app] = [parseUrl(page?.url ?? ""), new URL(appUrl)];
  if (!page || !place || place.origin !== app.origin) return null;
  const token = app.searchParams.get(PREVIEW_TOKEN_PARAM);
  if (token && place.searchParams.has(PREVIEW_TOKEN_PARAM))
    place.searchParams.set(PREVIEW_TOKEN_PARAM, token);
  return { ...page, url: place.href };
}
