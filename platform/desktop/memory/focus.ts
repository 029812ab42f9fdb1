import type { MemoryPage } from "./page.ts";
import type { MemoryWindow } from "./window.ts";

/** The window that has the keyboard, and in each window the page that gets it with the window. */
export class MemoryFocus {
  window: MemoryWindow | null = null;
  private readonly pages = new WeakMap<MemoryWindow, MemoryPage | null>();

  get page(): MemoryPage | null {
    return this.window && this.pageOf(this.window);
  }

  giveWindow(window: MemoryWindow | null) {
    this.change(window, window && this.pageOf(window));
  }

  /** Takes effect at once only in the window that has the keyboard. */
  givePage(window: MemoryWindow, page: MemoryPage | null) {
    if (window === this.window) this.change(window, page);
    else this.pages.set(window, page);
  }

  /** No other page gets the keyboard by itself. */
  leavePage(window: MemoryWindow, page: MemoryPage) {
    if (this.pageOf(window) === page) this.givePage(window, null);
  }

  /** A change between two pages of a window is no event of the window. */
  private change(window: MemoryWindow | null, page: MemoryPage | null) {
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

  private pageOf(window: MemoryWindow): MemoryPage | null {
    const page = this.pages.get(window);
    return page === undefined ? window.page : page;
  }
}
