import type { BookmarkDisplayItem } from "#shared/runtime/browser/bookmarks/bookmark-display.ts";

/** In pixels. */
export const barSizes = {
  height: 34,
  rowHeight: 30,
  rowPadding: 10,
  gap: 2,
  /** Of a bookmark's button. */
  padding: 8,
  icon: 16,
  innerGap: 6,
  maxTitle: 140,
  caret: 8,
  /** The button for what does not fit. Its room is always kept. */
  overflow: 28,
};

/** How many bookmarks, from the first, stand in a row of this width. Titles are only measured up to there. */
export function countFitting(
  items: readonly BookmarkDisplayItem[],
  rowWidth: number,
  measureTitle: TextMeter,
): number {
  const { caret, gap, icon, innerGap, maxTitle, overflow, padding } = barSizes;
  const available = rowWidth - overflow;
  let used = 0;
  const firstBeyond = items.findIndex(({ isFolder, title }) => {
    const label = innerGap + Math.min(maxTitle, measureTitle(title));
    used += 2 * padding + icon + label + (isFolder ? innerGap + caret : 0) + gap;
    return used > available;
  });
  return firstBeyond === -1 ? items.length : firstBeyond;
}

export type TextMeter = (text: string) => number;

/** Measures texts as an element draws them. */
export function textMeter(element: Element): TextMeter {
  const canvas = document.createElement("canvas").getContext("2d");
  if (!canvas) return () => 0;
  canvas.font = getComputedStyle(element).font;
  return (text) => canvas.measureText(text).width;
}
