import type { App, Window } from "#platform/desktop/contract.ts";
import type { OpenFromOsEvent } from "#shared/types/shell-bridge.ts";
import type { ShellEnvironment } from "../start/environment.ts";
import { documentUrl, isShellPageUrl } from "../windows/loading/shell-page-url.ts";
import { classifyIncomingUrl } from "./url-routing.ts";

/**
 * Holds the links that reach the program from outside until a window's page can take them. What a
 * link opens is the page's business.
 */
export class IncomingLinks {
  /** For all windows together: the first that is ready takes them. */
  private readonly pending: OpenFromOsEvent[] = [];
  private readonly attached = new WeakSet<Window>();

  constructor(
    private readonly app: App,
    private readonly environment: ShellEnvironment,
  ) {}

  /** Before the engine is ready, since the system may bring links while the program starts. */
  init(getFocusedWindow: () => Window | null) {
    this.app.on("open-url", (url, prevent) => {
      prevent();
      if (classifyIncomingUrl(url, this.environment.protocolScheme) === "nowhere") return;
      this.routeIncomingUrl(url, getFocusedWindow());
    });
    this.attachWindow(getFocusedWindow());
  }

  /** Has the system open the links of this environment with this program. */
  async claimScheme() {
    await this.app.setAsDefaultProtocolClient(this.environment.protocolScheme);
  }

  /** Of what it can't open the client tells. */
  routeIncomingUrl(url: string, window: Window | null) {
    this.route({ url }, window);
  }

  /** For a link of a page, where the user may be writing. */
  openForPage(url: string, window: Window) {
    this.route({ url, isByPage: true }, window);
  }

  openThreadDeepLink(threadId: string, window: Window | null) {
    if (threadId)
      this.routeIncomingUrl(`${this.environment.protocolScheme}://thread/${threadId}`, window);
  }

  attachWindow(window: Window | null) {
    if (!window || window.isDestroyed() || this.attached.has(window)) return;
    this.attached.add(window);
    for (const event of ["did-finish-load", "did-stop-loading", "dom-ready"] as const) {
      window.page.on(event, () => this.flush(window));
    }
    this.flush(window);
  }

  bringAppToForeground(window: Window | null) {
    if (!window || window.isDestroyed()) return;
    if (window.isMinimized()) window.restore();
    if (!window.isVisible()) window.show();
    // There the focus of a window leaves the program behind the one in which the link was clicked.
    if (this.environment.platform === "darwin") this.app.focus(true);
    window.focus();
    window.moveTop();
  }

  private route(link: OpenFromOsEvent, window: Window | null) {
    if (!window || !this.isWindowReady(window)) {
      this.pending.push(link);
      this.attachWindow(window);
      return;
    }
    window.page.send("browser:openFromOS", link);
    this.bringAppToForeground(window);
  }

  private flush(window: Window) {
    if (!this.isWindowReady(window)) return;
    for (const link of this.pending.splice(0)) this.route(link, window);
  }

  private isWindowReady(window: Window): boolean {
    const { page } = window;
    if (window.isDestroyed() || page.isDestroyed()) return false;
    if (page.isCrashed() || page.isLoading()) return false;
    return isShellPageUrl(documentUrl(page), this.environment);
  }
}
