import type { PageOptions, Rect, View } from "#platform/desktop/contract.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import type { ShellWindowModule } from "../windows/window-modules.ts";
import { OFFSCREEN_X, type ReconcileHost, reconcile } from "./reconcile.ts";

/** As wide as the strip by which a hidden sidebar comes out, which a view may cover. */
const EDGE_PEEK_STRIP_WIDTH_PX = 14;

/** Until it has a place, a page is laid out, and pictured, as in a window of this size. */
const firstBounds = { x: OFFSCREEN_X, y: 0, width: 1280, height: 800 };

/** The views of one kind in a window, each with the page of one tab. What covers the window suspends them all. */
export class ViewManager implements ShellWindowModule, ReconcileHost {
  readonly views = new Map<string, View>();
  readonly visibleTabIds = new Set<string>();
  readonly boundsByTabId = new Map<string, Rect>();
  readonly appliedBoundsByTabId = new Map<string, Rect>();
  readonly activeViewMuteSources = new Set<string>();
  private readonly activeViewSuspendSources = new Set<string>();
  private readonly lastActiveAt = new Map<string, number>();
  /** By which the keyboard's owner is named. */
  protected readonly ownerKind: "appPreview" | "browserPage" = "appPreview";
  private isPeeking = false;
  private owner: ShellWindow | null = null;

  constructor(protected readonly shell: Shell) {}

  init(shellWindow: ShellWindow) {
    this.owner = shellWindow;
  }

  close() {
    for (const tabId of [...this.views.keys()]) this.destroyView(tabId);
  }

  get shellWindow(): ShellWindow {
    if (!this.owner) throw new Error("ViewManager: hostWindow not set");
    return this.owner;
  }

  get activeViewSuspended(): boolean {
    return this.activeViewSuspendSources.size > 0;
  }

  showView(tabId: string) {
    this.visibleTabIds.add(tabId);
    this.lastActiveAt.set(tabId, this.shell.clock.now);
    reconcile(this);
  }

  hideView(tabId: string) {
    this.visibleTabIds.delete(tabId);
    reconcile(this);
  }

  resize(tabId: string, bounds: Rect) {
    this.boundsByTabId.set(tabId, bounds);
    reconcile(this);
  }

  /** The views come back when no source is left. */
  setActiveViewSuspended(source: string, suspended: boolean, { muteAudio = true } = {}) {
    if (!source) throw new Error("setActiveViewSuspended requires a source");
    const wasSuspended = this.activeViewSuspended;
    if (suspended) this.activeViewSuspendSources.add(source);
    else this.activeViewSuspendSources.delete(source);
    if (suspended && muteAudio) this.activeViewMuteSources.add(source);
    else this.activeViewMuteSources.delete(source);
    if (wasSuspended !== this.activeViewSuspended) reconcile(this);
  }

  /** The page that had places for the views is gone. The next one shows them again, and has nothing suspended yet. */
  suspendForShellReload(_reason: string) {
    this.visibleTabIds.clear();
    this.boundsByTabId.clear();
    this.activeViewSuspendSources.clear();
    this.activeViewMuteSources.clear();
    // One that plays on behind the sidebar falls silent too.
    this.appliedBoundsByTabId.clear();
    reconcile(this);
  }

  /** A view keeps its page until its tab goes. */
  destroyView(tabId: string) {
    const view = this.views.get(tabId);
    this.views.delete(tabId);
    this.visibleTabIds.delete(tabId);
    this.boundsByTabId.delete(tabId);
    this.appliedBoundsByTabId.delete(tabId);
    this.lastActiveAt.delete(tabId);
    if (view && !view.page.isDestroyed()) view.page.close();
  }

  paintAppFrameUnderlay() {
    for (const [tabId, view] of this.views) this.paintUnderlay(tabId, view);
  }

  /** The tabs that nobody sees, the longest unseen first. */
  protected get hiddenTabs(): { tabId: string; lastActiveAt: number }[] {
    return [...this.views.keys()]
      .filter((tabId) => !this.visibleTabIds.has(tabId))
      .map((tabId) => ({ tabId, lastActiveAt: this.lastActiveAt.get(tabId) ?? 0 }))
      .sort((a, b) => a.lastActiveAt - b.lastActiveAt);
  }

  /** What shows through where the page draws nothing. */
  protected colorBehind(_tabId: string): string {
    return this.shell.appFrameUnderlay.getAppFrameUnderlayOpaque();
  }

  /** As `reconcile` has last put it. */
  private isOnScreen(tabId: string): boolean {
    const { x = OFFSCREEN_X } = this.appliedBoundsByTabId.get(tabId) ?? {};
    return x > OFFSCREEN_X;
  }

  /** Mute and out of sight, until its tab shows. */
  protected addView(tabId: string, options: PageOptions): View {
    const { window } = this.shellWindow;
    const view = this.shell.host.windows.createView(window, options);
    const { page } = view;
    this.views.set(tabId, view);
    this.lastActiveAt.set(tabId, this.shell.clock.now);
    view.setBounds(firstBounds);
    this.paintUnderlay(tabId, view);
    page.setAudioMuted(true);
    this.shellWindow.keys.follow(page, this.ownerKind === "appPreview" ? "app" : "browser");
    this.shellWindow.focusReconciler.registerOwner(`${this.ownerKind}:${tabId}`, {
      page,
      isShown: () => this.isOnScreen(tabId),
    });
    page.on("did-start-loading", () => this.paintUnderlay(tabId, view));
    page.on("input-event", (type, x) => {
      if (type === "mouseLeave") this.setPeeking(false);
      if (type !== "mouseEnter" && type !== "mouseMove") return;
      const windowX = view.getBounds().x + x;
      this.setPeeking(windowX >= 0 && windowX < EDGE_PEEK_STRIP_WIDTH_PX);
    });
    // Without a press, a page could open whatever it likes, as often as it likes.
    const openOutside = (url: string, isPressed: boolean) => {
      if (isPressed) this.shellWindow._openUrl(url);
    };
    page.setWindowOpenHandler(({ url, isPressed }) => {
      openOutside(url, isPressed);
      return "deny";
    });
    page.on("will-frame-navigate", ({ url, isPressed }, prevent) => {
      if (/^https?:/.test(url)) return;
      prevent();
      openOutside(url, isPressed);
    });
    return view;
  }

  private paintUnderlay(tabId: string, view: View) {
    if (!view.page.isDestroyed()) view.setBackgroundColor(this.colorBehind(tabId));
  }

  private setPeeking(isPeeking: boolean) {
    if (isPeeking === this.isPeeking) return;
    this.isPeeking = isPeeking;
    this.shellWindow.window.page.send("window:edgePeek", { entering: isPeeking });
  }
}
