import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { ListElements } from "./list-elements.ts";
import type { Locator } from "./scroll-surface.ts";

const activeMatch = '[data-find-active="true"]';
/** Of a row that is taller than the view, the start shows this far down: clear of the question on top. */
const tallRowTopPx = 128;

/** The point of a row that belongs in the middle of the view. */
export function locateMiddle({ rows, box }: ListElements, key: string): Locator {
  return () => {
    const content = rows.get(key)?.firstElementChild;
    if (!content || !box) return null;
    const most = Math.max(0, box.clientHeight / 2 - tallRowTopPx);
    return Math.min(content.getBoundingClientRect().height / 2, most);
  };
}

/** The middle of the active match of a search. A box within the row that hides it is scrolled to it. */
export function locateMatch({ rows }: ListElements, key: string): number | null {
  const row = rows.get(key);
  const match = row?.querySelector(activeMatch);
  if (!row || !match) return null;
  for (let box = match.parentElement; box && box !== row; box = box.parentElement) {
    const { top, bottom, left, right } = box.getBoundingClientRect();
    const found = match.getBoundingClientRect();
    if (found.top < top || found.bottom > bottom) box.scrollTop += found.top - (top + bottom) / 2;
    if (found.left < left || found.right > right) box.scrollLeft += found.left - (left + right) / 2;
  }
  const { top, height } = match.getBoundingClientRect();
  return top + height / 2 - row.getBoundingClientRect().top;
}

/** For a match whose row has yet to draw it, as when the code for its kind of text is on its way. */
export function whenMatchIsDrawn(row: Element, listener: () => void): Disposer | null {
  if (row.querySelector(activeMatch)) return null;
  const changes = new MutationObserver(() => {
    if (!row.querySelector(activeMatch)) return;
    changes.disconnect();
    listener();
  });
  changes.observe(row, { subtree: true, childList: true, attributeFilter: ["data-find-active"] });
  return () => changes.disconnect();
}
