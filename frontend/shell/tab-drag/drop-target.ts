import type { Point, Rect, Screen } from "#platform/desktop/contract.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const TAB_BAR_HEIGHT = 38;

const newWindowSize = { width: 1200, height: 800 };

/** Where the release lies in a new window: at its tab bar. */
const newWindowGrip = { x: 400, y: 40 };

/** The window whose tab bar lies at the point. `windows` are those in question, the one used last first. */
export function hitTestWindows(windows: ShellWindow[], { x, y }: Point): ShellWindow | null {
  const topmost = windows.find(({ window }) => {
    if (window.isDestroyed() || !window.isVisible() || window.isMinimized()) return false;
    const bounds = window.getBounds();
    const isBeside = x < bounds.x || x > bounds.x + bounds.width;
    return !isBeside && y >= bounds.y && y <= bounds.y + bounds.height;
  });
  // What lies below it is out of sight there.
  return topmost && y - topmost.window.getBounds().y <= TAB_BAR_HEIGHT ? topmost : null;
}

/** At the point, but no further than the window has room on the display. */
export function newWindowAt(screen: Screen, { x, y }: Point): Rect {
  const { workArea } = screen.displayMatching({ x, y, width: 1, height: 1 });
  const rightmost = workArea.x + workArea.width - newWindowSize.width;
  const lowest = workArea.y + workArea.height - newWindowSize.height;
  return {
    x: Math.max(workArea.x, Math.min(x - newWindowGrip.x, rightmost)),
    y: Math.max(workArea.y, Math.min(y - newWindowGrip.y, lowest)),
    ...newWindowSize,
  };
}
