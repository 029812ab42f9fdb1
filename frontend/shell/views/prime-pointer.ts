import type { Point, Rect, Screen, View, Window } from "#platform/desktop/contract.ts";
import { OFFSCREEN_X } from "./reconcile.ts";

/** Where the pointer lies in a view; null when it is elsewhere. */
export function cursorPointInView(screen: Screen, window: Window, view: Rect): Point | null {
  const cursor = screen.cursorPoint();
  const content = window.getContentBounds();
  const x = Math.round(cursor.x - content.x - view.x);
  const y = Math.round(cursor.y - content.y - view.y);
  const isInside = x >= 0 && y >= 0 && x <= view.width && y <= view.height;
  return isInside ? { x, y } : null;
}

/**
 * Tells the topmost view under a resting pointer that the pointer is there. The page would hear of it only with the
 * next move, and until then neither hover nor wheel work.
 */
export function primeTopmostContentPointer(screen: Screen, window: Window) {
  const topmostFirst = [...window.content.children].reverse();
  topmostFirst.find((view) => isShown(view) && primePointerIn(screen, window, view));
}

/** False when the pointer is elsewhere. */
export function primePointerIn(screen: Screen, window: Window, view: View): boolean {
  const point = cursorPointInView(screen, window, view.getBounds());
  if (!point) return false;
  const { x, y } = point;
  view.page.sendInputEvent({ type: "mouseEnter", x, y, movementX: 0, movementY: 0 });
  const moved = { x: x + 1, y: y + 1, movementX: 1, movementY: 1 };
  view.page.sendInputEvent({ type: "mouseMove", ...moved });
  return true;
}

export function isShown(view: View): boolean {
  if (view.page.isDestroyed()) return false;
  const { x, width, height } = view.getBounds();
  return width > 1 && height > 1 && x > OFFSCREEN_X;
}
