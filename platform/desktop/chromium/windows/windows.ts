import type { PageOptions, WebContents, WindowOptions, Windows } from "../../contract.ts";
import type { ChromiumHost } from "../host.ts";
import type { ChromiumPage } from "../pages/page.ts";
import { ChromiumView } from "./view.ts";
import { ChromiumWindow } from "./window.ts";

export class ChromiumWindows implements Windows {
  readonly open = new Set<ChromiumWindow>();
  /** Resolves when the pages of all closed windows have heard of it. */
  farewells = Promise.resolve();
  /** Set where windows may not come up. */
  logShow: ((operation: string) => void) | null = null;

  constructor(private readonly host: ChromiumHost) {}

  create(options: WindowOptions): ChromiumWindow {
    const window = new ChromiumWindow(this.host, options);
    this.open.add(window);
    if (options.show) window.show();
    return window;
  }

  all() {
    return [...this.open];
  }

  focused() {
    return this.host.focus.window;
  }

  of(page: WebContents) {
    const known = [...this.host.pages].find((candidate) => candidate === page);
    return known?.place.window ?? null;
  }

  createView(window: ChromiumWindow, options: PageOptions) {
    return new ChromiumView(this.host, window, options);
  }

  /** For what concerns the storage of a partition that has no page open. */
  openUnseen(partition: string): ChromiumPage {
    const page = { role: "storage", partition };
    const [window] = this.open;
    if (window) return this.createView(window, page).page;
    return this.create({ width: 1, height: 1, show: false, page }).page;
  }

  pages() {
    return [...this.host.pages];
  }

  focusedPage() {
    return this.host.focus.page;
  }

  suppressShow(log: (operation: string) => void) {
    this.logShow = log;
  }

  /** A window that a page was allowed to open. */
  openFor(opener: ChromiumPage, url: string) {
    const { partition } = opener.options;
    const page = { role: "popup", partition };
    this.create({ width: 800, height: 600, frame: true, show: true, page })
      .page.loadURL(url)
      .catch(() => {});
  }
}
