import type { Rect } from "../../contract.ts";
import type {
  LaunchedWindow,
  SystemWindow,
  TellWindowState,
  WindowSystem,
} from "./system-window.ts";

const screen: Rect = { x: 0, y: 0, width: 1920, height: 1080 };

/** Windows without a display: Chromium lays them out, and all else is imagined. */
export class HeadlessWindows implements WindowSystem {
  readonly hasScale = Promise.resolve();
  private focused: HeadlessWindow | null = null;

  async adopt<Launched extends LaunchedWindow>(
    launch: () => Promise<Launched>,
    tell: TellWindowState,
  ) {
    const launched = await launch();
    return { launched, window: new HeadlessWindow(this, launched, tell) };
  }

  leaveFocus(window: HeadlessWindow) {
    if (this.focused === window) this.giveFocus(null);
  }

  giveFocus(window: HeadlessWindow | null) {
    if (this.focused === window) return;
    this.focused?.tell({ isFocused: false });
    this.focused = window;
    window?.tell({ isFocused: true });
  }
}

class HeadlessWindow implements SystemWindow {
  private bounds = screen;
  private isShown = false;

  constructor(
    private readonly windows: HeadlessWindows,
    private readonly launched: LaunchedWindow,
    readonly tell: TellWindowState,
  ) {}

  show(bounds: Rect, isActive: boolean) {
    this.isShown = true;
    this.tell({ isShown: true });
    this.setBounds(bounds);
    if (isActive) this.focus();
  }

  hide() {
    this.isShown = false;
    this.tell({ isShown: false });
    this.blur();
  }

  setBounds(bounds: Rect) {
    this.bounds = bounds;
    this.fill(bounds);
  }

  minimize() {
    this.tell({ isMinimized: true });
    this.blur();
  }

  restore() {
    this.tell({ isMinimized: false });
    this.focus();
  }

  maximize(on: boolean) {
    this.tell({ isMaximized: on });
    this.fill(on ? screen : this.bounds);
  }

  setFullScreen(on: boolean) {
    this.tell({ isFullScreen: on });
    this.fill(on ? screen : this.bounds);
  }

  focus() {
    if (this.isShown) this.windows.giveFocus(this);
  }

  blur() {
    this.windows.leaveFocus(this);
  }

  raise() {}
  float() {}
  setPieces() {}
  setTitle() {}
  setIcon() {}
  setBackground() {}

  private fill(bounds: Rect) {
    this.launched.setBounds(bounds);
    this.tell({ bounds });
  }
}
