import type { PageOptions, WebContents, WindowOptions, Windows } from "../contract.ts";
import type { Memory } from "./host.ts";
import { Noted } from "./noted.ts";
import { MemoryView } from "./view.ts";
import { MemoryWindow } from "./window.ts";

export class MemoryWindows extends Noted implements Windows {
  readonly open = new Set<MemoryWindow>();
  /** Set where windows may not come up. */
  logShow: ((operation: string) => void) | null = null;

  constructor(private readonly memory: Memory) {
    super(memory.calls);
  }

  create(options: WindowOptions): MemoryWindow {
    const window = new MemoryWindow(this.memory, options);
    this.open.add(window);
    if (options.show) window.show();
    return window;
  }

  all() {
    return [...this.open];
  }

  focused() {
    return this.memory.focus.window;
  }

  of(page: WebContents) {
    const known = [...this.memory.pages].find((candidate) => candidate === page);
    return known?.place.window ?? null;
  }

  createView(window: MemoryWindow, options: PageOptions) {
    return new MemoryView(this.memory, window, options);
  }

  pages() {
    return [...this.memory.pages];
  }

  focusedPage() {
    return this.memory.focus.page;
  }

  suppressShow(log: (operation: string) => void) {
    this.logShow = log;
  }
}
