import type { Rect, View } from "#platform/desktop/contract.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import type { ShellWindowModule } from "../windows/window-modules.ts";
import type { DiscardCandidate, MemoryBudgetParticipant, MemoryFigures } from "./memory-budget.ts";
import { OFFSCREEN_X, parkedBounds, type ReconcileHost, reconcile } from "./reconcile.ts";

/** As wide as the strip by which a hidden sidebar comes out, which a view may cover. */
const EDGE_PEEK_STRIP_WIDTH_PX = 14;

/** Until it has a place, a page is laid out, and pictured, as in a window of this size. */
const firstBounds = { x: OFFSCREEN_X, y: 0, width: 1280, height: 800 };

/** By which a view is known to `FocusReconciler`, before the id of its tab. */
const ownerKinds = { browser: "browserPage", app: "appPreview", panel: "sidePanel" } as const;

/** The views of one kind in a window, each with the page of one tab. What covers the window suspends them all. */
export abstract class ViewManager
  implements ShellWindowModule, ReconcileHost, MemoryBudgetParticipant
{
  readonly views = new Map<string, View>();
  readonly visibleTabIds = new Set<string>();
  readonly boundsByTabId = new Map<string, Rect>();
  readonly appliedBoundsByTabId = new Map<string, Rect>();
  readonly activeViewMuteSources = new Set<string>();
  private readonly activeViewSuspendSources = new Set<string>();
  private readonly lastActiveAt = new Map<string, number>();
  private readonly care = new Map<string, Disposers>();
  /** It fills the window, whose own page lies beneath. */
  private fillingTabId: string | null = null;
  private isPeeking = false;
  private owner: ShellWindow | null = null;

  constructor(
    protected readonly shell: Shell,
    private readonly kind: DiscardCandidate["kind"],
  ) {}

  init(shellWindow: ShellWindow) {
    this.owner = shellWindow;
    this.shell.memoryBudget.registerManager(this);
    const { window } = shellWindow;
    window.on("resize", () => this.fillingTabId && reconcile(this));
    // The window has left it in some other way than by the page.
    window.on("leave-full-screen", () => {
      const tabId = this.fillingTabId;
      if (!tabId) return;
      this.setFilling(tabId, false);
      this.leaveFullScreen(tabId);
    });
  }

  close() {
    this.shell.memoryBudget.unregisterManager(this);
  }

  abstract discardView(tabId: string): void;

  pollMemory(): MemoryFigures {
    if (this.views.size === 0) return {};
    const metrics = this.shell.host.app.getMetrics();
    const sizes = new Map(metrics.map(({ pid, workingSetKb }) => [pid, workingSetKb]));
    const figures = Array.from(
      this.views,
      ([tabId, { page }]) => [tabId, sizes.get(page.getOSProcessId())] as const,
    );
    return Object.fromEntries(figures.filter(([, size]) => size !== undefined)) as MemoryFigures;
  }

  get shellWindow(): ShellWindow {
    if (!this.owner) throw new Error("ViewManager: hostWindow not set");
    return this.owner;
  }

  get activeViewSuspended(): boolean {
    return this.activeViewSuspendSources.size > 0;
  }

  fillsWindow(tabId: string): boolean {
    return this.fillingTabId === tabId;
  }

  showView(tabId: string) {
    this.visibleTabIds.add(tabId);
    this.noteActive(tabId);
    reconcile(this);
  }

  hideView(tabId: string) {
    this.visibleTabIds.delete(tabId);
    // Else it would lie over whatever shows instead.
    if (this.fillsWindow(tabId)) this.leaveFullScreen(tabId);
    reconcile(this);
  }

  resize(tabId: string, { x, y, width, height }: Rect) {
    this.boundsByTabId.set(tabId, {
      x: Math.round(x),
      y: Math.round(y),
      width: Math.max(1, Math.round(width)),
      height: Math.max(1, Math.round(height)),
    });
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
    // An app that plays on behind the sidebar falls silent too.
    this.appliedBoundsByTabId.clear();
    reconcile(this);
  }

  paintAppFrameUnderlay() {
    for (const tabId of this.views.keys()) this.paintUnderlay(tabId);
  }

  /** The tabs that nobody sees, the longest unseen first. */
  listDiscardCandidates(): DiscardCandidate[] {
    const { kind, lastActiveAt } = this;
    return [...this.views.keys()]
      .filter((tabId) => !this.visibleTabIds.has(tabId))
      .map((tabId) => ({ kind, tabId, lastActiveAt: lastActiveAt.get(tabId) ?? 0 }))
      .sort((a, b) => a.lastActiveAt - b.lastActiveAt);
  }

  protected byLastUse(tabIds: string[]): string[] {
    const timeOf = (tabId: string) => this.lastActiveAt.get(tabId) ?? 0;
    return tabIds.sort((a, b) => timeOf(b) - timeOf(a));
  }

  /** What shows through where the page draws nothing. */
  protected colorBehind(_tabId: string): string {
    return this.shell.appFrameUnderlay.getAppFrameUnderlayOpaque();
  }

  protected noteActive(tabId: string) {
    this.lastActiveAt.set(tabId, this.shell.clock.now);
  }

  /** As `reconcile` has last put it. */
  private isOnScreen(tabId: string): boolean {
    const { x = OFFSCREEN_X } = this.appliedBoundsByTabId.get(tabId) ?? {};
    return x > OFFSCREEN_X;
  }

  /** Mute and out of sight, until its tab shows. Answers what ends once the view is no longer in this window's care. */
  protected takeView(tabId: string, view: View, onPress?: () => void): Disposers {
    const { page } = view;
    const { focusReconciler, keys } = this.shellWindow;
    const bounds = this.boundsByTabId.get(tabId);
    this.views.set(tabId, view);
    this.noteActive(tabId);
    view.setBounds(bounds ? parkedBounds(bounds) : firstBounds);
    this.paintUnderlay(tabId);
    page.setAudioMuted(true);

    const care = new Disposers();
    this.care.set(tabId, care);
    care.add(
      keys.follow(page, this.kind === "app" ? "app" : "browser"),
      focusReconciler.registerOwner(`${ownerKinds[this.kind]}:${tabId}`, {
        page,
        isShown: () => this.isOnScreen(tabId),
        onPress,
      }),
      page.on("did-start-loading", () => this.paintUnderlay(tabId)),
      page.on("input-event", (type, x) => {
        if (type === "mouseLeave") this.setPeeking(false);
        if (type !== "mouseEnter" && type !== "mouseMove") return;
        const windowX = view.getBounds().x + x;
        this.setPeeking(windowX >= 0 && windowX < EDGE_PEEK_STRIP_WIDTH_PX);
      }),
    );
    return care;
  }

  /** Leaves the page alone: it ends, or goes on in another window. */
  protected releaseView(tabId: string): View | undefined {
    const view = this.views.get(tabId);
    this.views.delete(tabId);
    this.appliedBoundsByTabId.delete(tabId);
    this.care.get(tabId)?.dispose();
    this.care.delete(tabId);
    return view;
  }

  /** An element of the page is in full screen, or no longer. */
  protected setFilling(tabId: string, fillsWindow: boolean) {
    if (fillsWindow) this.fillingTabId = tabId;
    else if (this.fillsWindow(tabId)) this.fillingTabId = null;
    const page = this.views.get(tabId)?.page;
    if (page) this.shellWindow.keys.notePage(page, { isPageFullScreen: fillsWindow });
    reconcile(this);
  }

  /** The page may have left it already. */
  protected leaveFullScreen(tabId: string) {
    const script = "document.fullscreenElement && document.exitFullscreen()";
    this.views
      .get(tabId)
      ?.page.executeJavaScript(script)
      .catch(() => {});
  }

  protected forgetTab(tabId: string) {
    if (this.fillsWindow(tabId)) this.fillingTabId = null;
    this.visibleTabIds.delete(tabId);
    this.boundsByTabId.delete(tabId);
    this.lastActiveAt.delete(tabId);
  }

  protected paintUnderlay(tabId: string) {
    const view = this.views.get(tabId);
    if (view && !view.page.isDestroyed()) view.setBackgroundColor(this.colorBehind(tabId));
  }

  private setPeeking(isPeeking: boolean) {
    if (isPeeking === this.isPeeking) return;
    this.isPeeking = isPeeking;
    this.shellWindow.window.page.send("window:edgePeek", { entering: isPeeking });
  }
}
