import { randomUUID } from "node:crypto";
import type { Rect, View, WebContents, Window } from "#platform/desktop/contract.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { toError } from "#shared/to-error.ts";
import type { WindowOffers } from "#shared/types/browser-bridge.ts";
import type { TabsFrom } from "#shared/types/windows.ts";
import { BrowserTabsHost } from "../browser/browser-tabs-host.ts";
import { ReportedViews } from "../browser/reported-views.ts";
import { BrowserSidePanelManager } from "../extensions/browser-side-panel.ts";
import { FocusReconciler } from "../focus/focus-reconciler.ts";
import { focusTraceOf } from "../focus/focus-trace.ts";
import { HeldKeys } from "../keys/held-keys.ts";
import { TypedKeys } from "../keys/typed-keys.ts";
import { WindowKeys } from "../keys/window-keys.ts";
import { guardNavigation } from "../links/guard-navigation.ts";
import { openOutside } from "../links/open-outside.ts";
import { openWithoutTabs } from "../links/page-without-tabs.ts";
import { routeShellUrl } from "../links/url-routing.ts";
import { offerPageMenu } from "../menus/page-menu.ts";
import { OverlayBundle } from "../overlay/overlay-bundle.ts";
import type { Shell } from "../shell.ts";
import { AppTabsManager } from "../views/app-tabs-manager.ts";
import { primeTopmostContentPointer } from "../views/prime-pointer.ts";
import { PageLoader } from "./loading/page-loader.ts";
import { isShellPageUrl } from "./loading/shell-page-url.ts";
import { bindComputerModeDisplayFill, createPlatformWindow } from "./platform-window.ts";
import { saveDownloads } from "./save-downloads.ts";
import type { ShellWindowModule } from "./window-modules.ts";

export interface ShellWindowOptions {
  tovaneEnv: string;
  /** A page stores its tabs by it. */
  id?: string;
  bounds?: Partial<Rect>;
  isMaximized?: boolean;
  /** The page loads only then, and leaves the keyboard to the windows that are there. */
  opensAfter?: Promise<void>;
  currentSpaceId?: string | null;
  debugAppInstanceName?: string;
  /** For the accounts, which hear of every new window. */
  userId?: string | null;
  tabsFrom?: TabsFrom | null;
}

const noModifiers = { command: false, control: false, option: false, shift: false };

/** An error in the place of the client has buttons that want the keyboard. */
const longestLoadMs = 10_000;

/** One window of the program: the platform's window, the page in it and the modules around that. */
export class ShellWindow {
  readonly id: string;
  readonly tovaneEnv: string;
  readonly window: Window;
  /** As the page has last reported it. */
  currentSpaceId: string | null;
  /** For the next page of the window. */
  offers: WindowOffers | null = null;
  /** Until its page has taken them. */
  tabsFrom: TabsFrom | null;

  readonly focusReconciler: FocusReconciler;
  readonly keys: WindowKeys;
  readonly typedKeys: TypedKeys;
  readonly heldKeys: HeldKeys;
  readonly browserTabs: BrowserTabsHost;
  readonly appTabs: AppTabsManager;
  readonly reportedViews: ReportedViews;
  readonly overlays: OverlayBundle;
  readonly browserSidePanel: BrowserSidePanelManager;
  readonly modules: ShellWindowModule[];

  /** Resolves when the window shows its page, or has closed before. */
  readonly shown: Promise<void>;
  private tellShown = () => {};
  private isRevealed = false;
  private readonly loader: PageLoader;
  private readonly disposers = new Disposers();
  private isClosed = false;
  private stopWaiting: Disposer = () => {};
  private leftAt = 0;

  constructor(
    private readonly shell: Shell,
    private readonly options: ShellWindowOptions,
  ) {
    this.id = options.id ?? randomUUID();
    this.tovaneEnv = options.tovaneEnv;
    this.currentSpaceId = options.currentSpaceId ?? null;
    this.tabsFrom = options.tabsFrom ?? null;
    this.browserTabs = new BrowserTabsHost(shell);
    this.appTabs = new AppTabsManager(shell);
    this.reportedViews = new ReportedViews(this, shell.clock);
    this.overlays = new OverlayBundle(shell);
    this.browserSidePanel = new BrowserSidePanelManager(shell);
    this.modules = [this.browserTabs, this.appTabs, this.overlays, this.browserSidePanel];

    this.shown = new Promise((resolve) => {
      this.tellShown = resolve;
    });

    this.window = createPlatformWindow(shell, options.bounds, options.opensAfter);
    this.focusReconciler = new FocusReconciler(
      this.window.page,
      focusTraceOf(shell.environment.variables),
    );
    this.keys = new WindowKeys(shell.host.keys);
    this.keys.follow(this.window.page, "client");
    this.typedKeys = new TypedKeys(this.window, shell.clock);
    this.window.page.on("mouse-down", () => this.typedKeys.notePress(this.window.page));
    this.heldKeys = new HeldKeys(this.window.page);
    offerPageMenu(shell, this.window.page);
    saveDownloads(this.window.page, this.window.page, shell);
    const { debugAppInstanceName } = options;
    if (debugAppInstanceName) this.window.setTitle(`Tovane — ${debugAppInstanceName}`);
    this.disposers.add(bindComputerModeDisplayFill(shell, this.window));
    this.disposers.add(() => this.reportedViews.stop());
    for (const module of this.modules) module.init(this);

    this.loader = new PageLoader(shell, this);
    guardNavigation(
      this.window.page,
      (url) => isShellPageUrl(url, shell.environment),
      (url) => this._openUrl(url),
    );
    this.followWindow();
    // By then the registry knows the window, whose id is the page's first question.
    Promise.resolve(options.opensAfter).then(() => this.loader.load());
  }

  /** Or is to be, once it shows. */
  get isMaximized(): boolean {
    return this.isRevealed ? this.window.isMaximized() : this.options.isMaximized === true;
  }

  /** An error shows in the place of its page, and nobody there hears a question. */
  get hasFailed(): boolean {
    return this.loader.hasGivenUp;
  }

  /** Of the pages that lie above its own. */
  get viewManagers() {
    return [this.browserTabs, this.appTabs, this.browserSidePanel];
  }

  close() {
    if (this.isClosed) return;
    this.isClosed = true;
    this.tellShown();
    this.loader.close();
    this.disposers.dispose();
    for (const module of this.modules) {
      try {
        module.close();
      } catch (error) {
        console.error("[ShellWindow] module close error:", error);
      }
    }
    this.focusReconciler.stop();
    if (!this.window.isDestroyed()) this.window.close();
  }

  /** For when its page has painted something: nothing else shows a new window. */
  reveal() {
    if (this.window.isDestroyed()) return;
    this.loader.noteShown();
    if (!this.window.isVisible()) this.show();
    this.isRevealed = true;
    this.tellShown();
    // Where nobody is signed in, the device may go on as a computer, which waits for the daemon.
    const accounts = this.shell.getAccountsRegistry().list();
    this.shell.daemon.open({ isAwaited: !accounts.some(({ isLoggedIn }) => isLoggedIn) });
  }

  /** Who types in another window already goes on there, and sees it. */
  private show() {
    const { opensAfter, isMaximized } = this.options;
    if (opensAfter) this.window.showInactive();
    else this.window.show();
    // The system does that with no window that it does not show.
    if (isMaximized && !this.isRevealed) this.window.maximize();
    if (!opensAfter) return;
    const byLastUse = this.shell.registry.listByLastUse();
    const usedLater = byLastUse.slice(0, byLastUse.indexOf(this)).reverse();
    for (const { window } of usedLater) if (window.isVisible()) window.moveTop();
  }

  /** The one way for a view into the window; the overlay stays above it. */
  addContentChild(view: View | null | undefined) {
    if (!view || view.page.isDestroyed() || this.window.isDestroyed()) return;
    const { content } = this.window;
    if (content.children.includes(view)) return;
    try {
      content.add(view);
    } catch (error) {
      return console.warn("[shell-window] addChildView failed", toError(error).message);
    }
    this.overlays.host?.ensureTopmost();
    this.shell.clock.after(0, () => this.overlays.host?.ensureTopmost());
    this.focusReconciler.reapply("content-child-added");
    this.primePointerUnderCursor();
  }

  primePointerUnderCursor() {
    primeTopmostContentPointer(this.shell.host.screen, this.window);
  }

  /** Whether a page is that of one of its views; its own is none. */
  ownsWebContents(id: number): boolean {
    const managed = this.viewManagers.flatMap((manager) => [...manager.views.values()]);
    // The popup of an extension comes and goes by itself.
    const shown = this.window.isDestroyed() ? [] : this.window.content.children;
    const views = [...managed, ...shown];
    const isInView = views.some(({ page }) => page.id === id && !page.isDestroyed());
    return isInView || this.overlays.host?.ownsWebContents(id) === true;
  }

  setAppFrameUnderlayColor(color: unknown) {
    const { appFrameUnderlay } = this.shell;
    if (!appFrameUnderlay.setAppFrameUnderlayColor(color)) return;
    for (const module of this.viewManagers) module.paintAppFrameUnderlay();
  }

  /**
   * Where every link goes that leaves its page. That is one of the program's own, unless it is named. `askerUrl` is what
   * the frame shows in which the link lies.
   */
  _openUrl(url: string, page?: WebContents, askerUrl = page?.getURL()) {
    // Pages of extensions are for nobody else's links.
    if (this.window.isDestroyed() || (askerUrl && url.startsWith("chrome-extension:"))) return;
    const { host, links, environment, signedInPages } = this.shell;
    const route = routeShellUrl(url, environment.protocolScheme);
    if (route === "nowhere") return;
    const isSignedIn = signedInPages.has(this.window.page);
    if (route === "client" || (route === "tab" && isSignedIn)) links.openForPage(url, this.window);
    else if (route === "tab")
      openWithoutTabs(host, url, { title: new URL(url).host }).catch(() => {});
    else openOutside(this.shell, url, page ?? this.window.page, askerUrl).catch(() => {});
  }

  /** Else they would float over a blank page, where the last one has put them. */
  _suspendChildViews(reason: string) {
    const warnOnError = (step: string, run: () => void) => {
      try {
        run();
      } catch (error) {
        console.warn(`[ShellWindow] ${step} failed (${reason})`, toError(error).message);
      }
    };
    this.focusReconciler.noteReload();
    this.typedKeys.noteClient(false);
    this.stopWaiting();
    this.stopWaiting = this.shell.clock.after(longestLoadMs, () =>
      this.focusReconciler.leaveUnseen(),
    );
    this.shell.tabDrags.noteReload(this);
    for (const module of this.viewManagers) {
      warnOnError("suspendForShellReload", () => module.suspendForShellReload(reason));
    }
    warnOnError("overlay closeAll", () => void this.overlays.host?.closeAll("reload"));
  }

  /** How long the user has been in another window or program. */
  get awayMs(): number {
    return this.window.isFocused() ? 0 : this.shell.clock.now - this.leftAt;
  }

  private followWindow() {
    const { window } = this;
    const tellFullScreen = (isOn: boolean) => {
      if (this.shell.environment.platform === "darwin") window.setWindowButtonVisibility(isOn);
      window.page.send("window:fullscreen", isOn);
      this.overlays.host?.noteFullScreen(isOn);
    };
    window.on("enter-full-screen", () => tellFullScreen(true));
    window.on("leave-full-screen", () => tellFullScreen(false));
    const tellMaximized = () => window.page.send("window:maximized", window.isMaximized());
    window.on("maximize", tellMaximized);
    window.on("unmaximize", tellMaximized);
    // A page that loads anew takes its window for an ordinary one.
    window.page.on("dom-ready", () => window.isMaximized() && tellMaximized());
    // The page hears of no key that is let go in another window.
    window.on("blur", () => {
      this.leftAt = this.shell.clock.now;
      window.page.send("shortcut:modifiers", noModifiers);
      this.heldKeys.release();
    });
  }
}
