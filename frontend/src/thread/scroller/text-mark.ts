import type { Locator } from "./scroll-surface.ts";

/** Marks the first character that reaches below a line of a row, so that it is found after the row has changed. */
export function markText(row: Element, inset: number): Locator | null {
  const line = row.getBoundingClientRect().top + inset;
  const node = nodeAt(row, line);
  if (!(node instanceof Text)) return node === row ? null : markElement(row, node as Element);

  let low = 0;
  let high = node.length - 1;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (rectOfText(node, middle, middle + 1).bottom > line) high = middle;
    else low = middle + 1;
  }
  return () => (low < node.length ? insetIn(row, rectOfText(node, low, low + 1)) : null);
}

export function markElement(row: Element, element: Element): Locator {
  return () => insetIn(row, element.getBoundingClientRect());
}

/** What is not drawn, or has left the page, has an empty rectangle. */
function insetIn(row: Element, rect: DOMRect): number | null {
  return rect.height > 0 ? rect.top - row.getBoundingClientRect().top : null;
}

/** Stops at a box that scrolls or cuts off, whose content moves by itself. */
function nodeAt(parent: Element, line: number): Node {
  for (const child of parent.childNodes) {
    if (child instanceof Text) {
      if (child.data.trim() && rectOfText(child, 0, child.length).bottom > line) return child;
    } else if (child instanceof Element && child.getBoundingClientRect().bottom > line) {
      const { position, overflowY } = getComputedStyle(child);
      if (position !== "static" && position !== "relative") continue;
      const isCutOff = overflowY !== "visible" && child.scrollHeight > child.clientHeight + 1;
      return isCutOff ? child : nodeAt(child, line);
    }
  }
  return parent;
}

/** One for all, since the document keeps every range up to date until it is collected. */
const range = new Range();

function rectOfText(text: Text, start: number, end: number): DOMRect {
  range.setStart(text, start);
  range.setEnd(text, end);
  const rect = range.getBoundingClientRect();
  range.setStart(document, 0);
  range.collapse(true);
  return rect;
}
