import type { Rect, Window, WindowEvents, WindowOptions } from "../contract.ts";
import { blankImage } from "../images.ts";
import { displayMatching, placeWindow, withMinimumSize } from "../rects.ts";
import type { Memory } from "./host.ts";
import { NotedEmitter } from "./noted.ts";
import { MemoryPage } from "./page.ts";
import { MemoryContent } from "./window-content.ts";

export class MemoryWindow extends NotedEmitter<WindowEvents> implements Window {
  readonly id: number;
  readonly page: MemoryPage;
  readonly content: MemoryContent;
  private bounds: Rect;
  /** Where the window was before it was maximised or filled the screen. */
  private boundsBefore: Rect | null = null;
  private title: string;
  private isShown = false;
  private isSmall = false;
  private isLarge = false;
  private fillsScreen = false;

  constructor(
    private readonly memory: Memory,
    readonly options: WindowOptions,
  ) {
    super(memory.calls);
    this.id = memory.nextId();
    this.bounds = placeWindow(options, memory.displays);
    this.title = options.title ?? memory.app.name;
    this.content = new MemoryContent(memory, this);
    this.page = new MemoryPage(memory, options.page, {
      window: this,
      getSize: () => this.bounds,
      close: () => this.#close(),
    });
    this.#followEvents();
  }

  async takeStrayKeys() {
    return [];
  }

  async typeAgain() {}

  holdKeysInDisplay() {}

  keepKeysInHostPage() {}

  isDestroyed() {
    return this.isGone;
  }

  isVisible() {
    return this.isShown;
  }

  isFocused() {
    return this.memory.focus.window === this;
  }

  isMinimized() {
    return this.isSmall;
  }

  isMaximized() {
    return this.isLarge;
  }

  isFullScreen() {
    return this.fillsScreen;
  }

  show() {
    if (this.#show("show")) this.memory.focus.giveWindow(this);
  }

  showInactive() {
    this.#show("showInactive");
  }

  hide() {
    if (!this.isShown) return;
    this.fire("hide");
    this.#leaveFocus();
  }

  minimize() {
    this.isSmall = true;
    this.#leaveFocus();
  }

  restore() {
    this.isSmall = false;
    this.focus();
  }

  maximize() {
    if (this.isLarge) return;
    this.isLarge = true;
    this.#fill(displayMatching(this.memory.displays, this.bounds).workArea);
    this.fire("maximize");
  }

  unmaximize() {
    if (!this.isLarge) return;
    this.isLarge = false;
    this.#unfill();
    this.fire("unmaximize");
  }

  setFullScreen(on: boolean) {
    if (on === this.fillsScreen) return;
    if (on) this.#fill(displayMatching(this.memory.displays, this.bounds).bounds);
    else this.#unfill();
    this.fire(on ? "enter-full-screen" : "leave-full-screen");
  }

  close() {
    this.#close();
  }

  destroy() {
    if (!this.isGone) this.#end();
  }

  getBounds(): Rect {
    return { ...this.bounds };
  }

  setBounds(rect: Rect) {
    this.#place(withMinimumSize(rect, this.options));
  }

  getContentBounds(): Rect {
    return { ...this.bounds };
  }

  async captureShown(rect: Rect) {
    return blankImage(rect);
  }

  setPosition(x: number, y: number) {
    this.#place({ ...this.bounds, x, y });
  }

  getTitle() {
    return this.title;
  }

  setTitle(text: string) {
    this.title = text;
  }

  focus() {
    if (this.isShown) this.memory.focus.giveWindow(this);
  }

  blur() {
    this.#leaveFocus();
  }

  moveTop() {}
  setPieces() {}
  setIgnoreMouse() {}
  setAlwaysOnTop() {}
  setFocusable() {}
  setVisibleOnAllWorkspaces() {}
  setHiddenInMissionControl() {}
  setVibrancy() {}
  setWindowButtonVisibility() {}
  setMenuBarVisibility() {}

  #show(operation: string): boolean {
    if (this.memory.windows.logShow) {
      this.memory.windows.logShow(operation);
      return false;
    }
    this.isSmall = false;
    if (!this.isShown) this.fire("show");
    return true;
  }

  #leaveFocus() {
    if (this.isFocused()) this.memory.focus.giveWindow(null);
  }

  #fill(rect: Rect) {
    this.boundsBefore ??= this.bounds;
    this.#place(rect);
  }

  #unfill() {
    const bounds = this.boundsBefore ?? this.bounds;
    this.boundsBefore = null;
    this.#place(bounds);
  }

  #place(rect: Rect) {
    const last = this.bounds;
    this.bounds = { ...rect };
    if (last.x !== rect.x || last.y !== rect.y) this.fire("move");
    if (last.width !== rect.width || last.height !== rect.height) this.fire("resize");
  }

  #close() {
    this.fire("close");
    // A listener may have destroyed it.
    if (!this.isGone) this.#end();
  }

  #end() {
    const { pages, windows, app } = this.memory;
    this.#leaveFocus();
    for (const page of [...pages]) if (page.place.window === this) page.fire("destroyed");
    this.fire("closed");
    if (windows.open.size === 0 && !app.isQuitting) app.fire("window-all-closed");
  }

  #followEvents() {
    this.follow("show", () => {
      this.isShown = true;
    });
    this.follow("hide", () => {
      this.isShown = false;
    });
    this.follow("focus", () => {
      this.memory.focus.window = this;
    });
    this.follow("blur", () => {
      if (this.isFocused()) this.memory.focus.window = null;
    });
    this.follow("maximize", () => {
      this.isLarge = true;
    });
    this.follow("unmaximize", () => {
      this.isLarge = false;
    });
    this.follow("enter-full-screen", () => {
      this.fillsScreen = true;
    });
    this.follow("leave-full-screen", () => {
      this.fillsScreen = false;
    });
    this.follow("closed", () => {
      if (this.isFocused()) this.memory.focus.window = null;
      this.memory.windows.open.delete(this);
      this.isGone = true;
    });
  }
}
