import type { ContextMenuDetails, View, WebContents } from "#platform/desktop/contract.ts";
import type { NewTabRequest, OfferedTab } from "#shared/types/browser-bridge.ts";
import type { EngineEvent, EngineTabIdentity } from "#shared/types/browser-engine.ts";
import { resetStoreButtonScript } from "#shared/url/web-store.ts";
import { nameOf } from "../links/open-outside.ts";
import type { Shell } from "../shell.ts";
import type { MemoryFigures } from "../views/memory-budget.ts";
import { reconcile, sameBounds } from "../views/reconcile.ts";
import { ViewManager } from "../views/view-manager.ts";
import { showBrowserContextMenu } from "./browser-context-menu.ts";
import { lastMessagesOf, messagesOf } from "./tab-events.ts";
import { contextOf, isIncognito, type TabPlacement } from "./tab-placements.ts";

/** Behind pages that leave their own ground unpainted, as all browsers have it. */
const canvasColors = { dark: "#FF121212", light: "#FFFFFFFF" };

/** The web pages of one window. The engine makes and ends them; here they get their place, and the client hears them. */
export class BrowserTabsHost extends ViewManager {
  private readonly coveredTabIds = new Set<string>();
  /** In the store of extensions, where the client was asked for one. */
  private readonly askingTabIds = new Set<string>();

  constructor(shell: Shell) {
    super(shell, "browser");
  }

  override close() {
    super.close();
    this.shell.browser.endTabsOf(this.shellWindow);
  }

  /** Undefined for a tab that another window has. */
  find(browserTabId: string): TabPlacement | undefined {
    const placement = this.shell.browser.placements.find(browserTabId);
    return placement?.shellWindow === this.shellWindow ? placement : undefined;
  }

  /** For one operation on a tab of this window. */
  contextFor(browserTabId: string): EngineTabIdentity {
    const placement = this.find(browserTabId);
    if (!placement) throw new Error(`Browser tab ${browserTabId} has no engine identity`);
    return contextOf(placement);
  }

  /** Where two show, it is that which was used last. */
  activeTabIdIn(partition: string): string | null {
    const shown = [...this.visibleTabIds].filter((id) => this.find(id)?.partition === partition);
    return this.byLastUse(shown)[0] ?? null;
  }

  isMutedByUser(browserTabId: string): boolean {
    return this.find(browserTabId)?.isMutedByUser === true;
  }

  isCovered(browserTabId: string): boolean {
    return this.coveredTabIds.has(browserTabId);
  }

  setCovered(browserTabId: string, isCovered: boolean) {
    if (isCovered) this.coveredTabIds.add(browserTabId);
    else this.coveredTabIds.delete(browserTabId);
    this.reapply(browserTabId);
  }

  override showView(browserTabId: string) {
    // It lies where it did, but begins to paint.
    if (this.isCovered(browserTabId)) this.appliedBoundsByTabId.delete(browserTabId);
    super.showView(browserTabId);
  }

  override suspendForShellReload(reason: string) {
    this.coveredTabIds.clear();
    this.giveStoreButtonsBack();
    super.suspendForShellReload(reason);
  }

  /** A page that is opened anew lies where the last one did. */
  attachView(browserTabId: string, view: View) {
    const { focusReconciler } = this.shellWindow;
    const care = this.takeView(browserTabId, view, () => this.tell(browserTabId, "onPageFocused"));
    const leave = () => focusReconciler.leave(`browserPage:${browserTabId}`);
    care.add(
      view.on("bounds-changed", () => this.holdInPlace(browserTabId, view)),
      view.page.on("tab-end", leave),
    );
    reconcile(this);
  }

  detachView(browserTabId: string): View | undefined {
    const view = this.releaseView(browserTabId);
    if (view && !view.page.isDestroyed()) this.shellWindow.window.content.remove(view);
    return view;
  }

  /** The tab is gone for good, or lives in another window. */
  override forgetTab(browserTabId: string) {
    super.forgetTab(browserTabId);
    this.coveredTabIds.delete(browserTabId);
    this.askingTabIds.delete(browserTabId);
  }

  focusView(browserTabId: string) {
    this.noteActive(browserTabId);
    this.shellWindow.focusReconciler.workIn(`browserPage:${browserTabId}`);
    this.tell(browserTabId, "onViewFocused");
  }

  handleEngineEvent(placement: TabPlacement, event: EngineEvent) {
    const { browserTabId } = placement;
    const color = this.colorBehind(browserTabId);
    if (event.type === "extension_requested") this.askingTabIds.add(browserTabId);
    if (event.type === "html_fullscreen_changed")
      this.setFilling(browserTabId, event.payload.isFullScreen);
    if (event.type === "adblock_blocked")
      this.sendToRenderer("adblock:blocked", { ...event.payload, browserTabId });
    for (const message of messagesOf(placement, event)) this.tell(browserTabId, ...message);
    if (this.colorBehind(browserTabId) !== color) this.paintUnderlay(browserTabId);
  }

  /** For a client that has loaded anew. */
  tellLooks(placement: TabPlacement) {
    for (const message of lastMessagesOf(placement)) this.tell(placement.browserTabId, ...message);
  }

  sendToRenderer(channel: string, payload: object) {
    const { window } = this.shellWindow;
    if (!window.isDestroyed()) window.page.send(channel, payload);
  }

  showContextMenu(browserTabId: string, details: ContextMenuDetails) {
    const placement = this.find(browserTabId);
    const view = this.views.get(browserTabId);
    if (placement && view) showBrowserContextMenu(this.shell, placement, view, details);
  }

  /** Opens an address in a tab beside one of this window, which is as private. */
  openBeside(
    placement: TabPlacement,
    url: string,
    activate = true,
    { browserTabId, isByAgent }: Pick<NewTabRequest, "browserTabId" | "isByAgent"> = {},
  ) {
    const request: NewTabRequest = {
      url,
      activate,
      browserTabId,
      isByAgent,
      ...(browserTabId && url === "about:blank" && { isFilled: true }),
      sourceBrowserTabId: placement.browserTabId,
      incognito: isIncognito(placement),
    };
    this.sendToRenderer("browser:onNewTabRequested", request);
  }

  /** The client asks the user first. */
  offerBeside(placement: TabPlacement, url: string, askerUrl: string) {
    const { browserTabId: sourceBrowserTabId } = placement;
    const request = { url, activate: true, sourceBrowserTabId, incognito: isIncognito(placement) };
    const pageUrl = this.views.get(sourceBrowserTabId)?.page.getURL() ?? "";
    const host = nameOf(this.shell, askerUrl) || nameOf(this.shell, pageUrl) || "about:blank";
    this.sendToRenderer("browser:onTabOffered", { host, request } satisfies OfferedTab);
  }

  discardView(browserTabId: string) {
    const { lifecycle } = this.shell.browser.engine;
    void lifecycle.discardTab(this.contextFor(browserTabId));
  }

  override pollMemory(): MemoryFigures {
    const figures = super.pollMemory();
    this.sendToRenderer("browser:onMemoryStats", figures);
    return figures;
  }

  protected override colorBehind(browserTabId: string): string {
    if (this.fillsWindow(browserTabId)) return "#FF000000";
    const isDark = this.find(browserTabId)?.looks.isCanvasDark;
    if (isDark === undefined) return super.colorBehind(browserTabId);
    return isDark ? canvasColors.dark : canvasColors.light;
  }

  /** For when the view may have been changed by others. */
  reapply(browserTabId: string) {
    this.appliedBoundsByTabId.delete(browserTabId);
    reconcile(this);
  }

  /** The client's question has gone with its page. */
  private giveStoreButtonsBack() {
    const { browser } = this.shell;
    for (const browserTabId of this.askingTabIds) {
      const context = this.contextFor(browserTabId);
      browser.engine.page.runScript(context, { script: resetStoreButtonScript }).catch(() => {});
    }
    this.askingTabIds.clear();
  }

  protected override leaveFullScreen(browserTabId: string) {
    const { page } = this.shell.browser.engine;
    page.exitFullscreen(this.contextFor(browserTabId)).catch(() => {});
  }

  /** Only `reconcile` moves a page that shows. */
  private holdInPlace(browserTabId: string, view: View) {
    const bounds = this.appliedBoundsByTabId.get(browserTabId);
    const isHeld = this.visibleTabIds.has(browserTabId) && bounds;
    if (isHeld && !sameBounds(bounds, view.getBounds())) this.reapply(browserTabId);
  }

  /** A key for the list that the client shows at a field. */
  tellListKey(page: WebContents, key: string) {
    const browserTabId = this.tabIdOf(page);
    if (browserTabId) this.tell(browserTabId, "onListKey", { key });
  }

  lead(page: WebContents, way: "back" | "forward") {
    const browserTabId = this.tabIdOf(page);
    if (browserTabId) void this.shell.browser.engine.navigation[way](this.contextFor(browserTabId));
  }

  tabIdOf(page: WebContents): string | undefined {
    return [...this.views].find(([, view]) => view.page === page)?.[0];
  }

  private tell(tabId: string, event: string, fields?: object) {
    this.sendToRenderer(`browser:${event}`, { tabId, ...fields });
  }
}
