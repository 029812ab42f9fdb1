import type { Rect, WindowEvents } from "../../contract.ts";
import type { SystemWindowState } from "./system-window.ts";

/**
 * How a window stands. What the program asks for holds at once; events come when the system tells
 * that it is so, whoever wanted it.
 */
export class WindowState {
  current: SystemWindowState;
  /** What listeners have heard of. */
  private told: SystemWindowState;

  constructor(
    bounds: Rect,
    private readonly fire: (event: keyof WindowEvents) => void,
  ) {
    this.current = {
      bounds,
      isShown: false,
      isFocused: false,
      isMinimized: false,
      isMaximized: false,
      isFullScreen: false,
    };
    this.told = this.current;
  }

  get fillsScreen(): boolean {
    return this.current.isMaximized || this.current.isFullScreen;
  }

  want(change: Partial<SystemWindowState>) {
    this.current = { ...this.current, ...change };
  }

  follow(change: Partial<SystemWindowState>) {
    const last = this.told;
    const next = { ...last, ...change };
    this.told = next;
    this.want(change);
    if (next.isShown !== last.isShown) this.fire(next.isShown ? "show" : "hide");
    if (next.isMaximized !== last.isMaximized) {
      this.fire(next.isMaximized ? "maximize" : "unmaximize");
    }
    if (next.isFullScreen !== last.isFullScreen) {
      this.fire(next.isFullScreen ? "enter-full-screen" : "leave-full-screen");
    }
    const [from, to] = [last.bounds, next.bounds];
    if (from.x !== to.x || from.y !== to.y) this.fire("move");
    if (from.width !== to.width || from.height !== to.height) this.fire("resize");
  }
}
