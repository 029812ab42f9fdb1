import type { Display, Point, Rect, WindowOptions } from "./contract.ts";

/** In whole pixels. */
export function scalePoint({ x, y }: Point, factor: number): Point {
  return { x: Math.round(x * factor), y: Math.round(y * factor) };
}

/** A window has the same size wherever it lies. */
export function scaleRect({ width, height, ...corner }: Rect, factor: number): Rect {
  const size = scalePoint({ x: width, y: height }, factor);
  return { ...scalePoint(corner, factor), width: size.x, height: size.y };
}

export function isSameRect(a: Rect, b: Rect): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}

/** Where a new window lies: in the middle of the first display, unless its place is given. It is no larger than there is room. */
export function placeWindow(options: WindowOptions, displays: Display[]): Rect {
  const { x: left = -Infinity, y: top = -Infinity } = options;
  const { workArea } = displayMatching(displays, { ...options, x: left, y: top });
  const width = Math.min(options.width, workArea.width);
  const height = Math.min(options.height, workArea.height);
  const {
    x = workArea.x + Math.round((workArea.width - width) / 2),
    y = workArea.y + Math.round((workArea.height - height) / 2),
  } = options;
  return withMinimumSize({ x, y, width, height }, options);
}

export function withMinimumSize(rect: Rect, { minWidth = 0, minHeight = 0 }: WindowOptions): Rect {
  const { width, height } = rect;
  return { ...rect, width: Math.max(width, minWidth), height: Math.max(height, minHeight) };
}

export const primaryDisplay = (displays: Display[]) => displays[0] as Display;

/** The display that shows most of a rectangle; the first one when none shows any of it. */
export function displayMatching(displays: Display[], rect: Rect): Display {
  const shown = displays.map(({ bounds }) => overlap(bounds, rect));
  return displays[shown.indexOf(Math.max(...shown))] as Display;
}

function overlap(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}
