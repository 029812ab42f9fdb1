/** What the pointer may move while it only presses. */
const slopPx = 3;

export interface Corner {
  fromRight: boolean;
  fromBottom: boolean;
}

export function isDrag(dx: number, dy: number): boolean {
  return Math.abs(dx) > slopPx || Math.abs(dy) > slopPx;
}

/** The corner of the window that is nearest to the middle of a box. */
export function nearestCorner(
  box: { x: number; y: number; width: number; height: number },
  window: { width: number; height: number },
): Corner {
  return {
    fromRight: box.x + box.width / 2 > window.width / 2,
    fromBottom: box.y + box.height / 2 > window.height / 2,
  };
}
