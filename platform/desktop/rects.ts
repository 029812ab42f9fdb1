import type { Display, Rect } from "./contract.ts";

export function isSameRect(a: Rect, b: Rect): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
}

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
