interface FocusPage {
  fire(event: "focus" | "blur"): void;
}

interface FocusWindow<Page> {
  readonly page: Page;
  fire(event: "focus" | "blur"): void;
}

/** The window that has the keyboard, and in each window the page that gets it with the window. */
export class Focus<Window extends FocusWindow<Page>, Page extends FocusPage> {
  window: Window | null = null;
  private readonly pages = new WeakMap<Window, Page | null>();

  get page(): Page | null {
    return this.window && this.pageOf(this.window);
  }

  giveWindow(window: Window | null) {
    this.change(window, window && this.pageOf(window));
  }

  /** Takes effect at once only in the window that has the keyboard. */
  givePage(window: Window, page: Page | null) {
    if (window === this.window) this.change(window, page);
    else this.pages.set(window, page);
  }

  /** No other page gets the keyboard by itself. */
  leavePage(window: Window, page: Page) {
    if (this.pageOf(window) === page) this.givePage(window, null);
  }

  /** A change between two pages of a window is no event of the window. */
  private change(window: Window | null, page: Page | null) {
    const { window: lastWindow, page: lastPage } = this;
    if (window) this.pages.set(window, page);
    this.window = window;
    if (lastPage !== page) lastPage?.fire("blur");
    if (lastWindow !== window) {
      lastWindow?.fire("blur");
      window?.fire("focus");
    }
    if (lastPage !== page) page?.fire("focus");
  }

  pageOf(window: Window): Page | null {
    const page = this.pages.get(window);
    return page === undefined ? window.page : page;
  }
}
