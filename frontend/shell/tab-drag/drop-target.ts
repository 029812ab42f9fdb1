import type { Point } from "#platform/desktop/contract.ts";
import type { ShellWindow } from "../windows/shell-window.ts";

const TAB_BAR_HEIGHT = 38;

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
