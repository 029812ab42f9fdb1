import { type RefObject, useLayoutEffect, useRef } from "react";
import type { AmbientPiece } from "#shared/types/ambient-page.ts";

/** Cuts off what it holds: a part of it that can't be seen is none of the window's. */
const clipAttribute = "data-ambient-clip";
const hitAttribute = "data-ambient-hit";
/** Lists and tooltips stand beside the page's root. */
const floating = "[data-radix-popper-content-wrapper] > *";

/**
 * Tells the shell which parts of the window there are, since it cuts the window to them. They are measured when one
 * has come, gone or changed its size, after which others may have moved.
 */
class WindowPieces {
  private readonly elements = new Set<Element>();
  private readonly sizes = new ResizeObserver(() => this.measure());
  private told = "";

  constructor(private readonly tell: (pieces: AmbientPiece[]) => void) {
    this.sizes.observe(document.documentElement);
    const moves = new MutationObserver(() => this.measure());
    new MutationObserver((changes) => {
      for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
        moves.observe(node, { attributeFilter: ["style"], subtree: true, childList: true });
      }
      this.measure();
    }).observe(document.body, { childList: true });
  }

  add(element: Element) {
    this.elements.add(element);
    this.sizes.observe(element);
  }

  remove(element: Element) {
    this.elements.delete(element);
    this.sizes.unobserve(element);
    this.measure();
  }

  measure() {
    const elements = [...this.elements, ...document.querySelectorAll(floating)];
    const pieces = elements.map(pieceOf).filter(({ width, height }) => width > 0 && height > 0);
    const key = JSON.stringify(pieces);
    if (key === this.told) return;
    this.told = key;
    this.tell(pieces);
  }
}

function pieceOf(element: Element): AmbientPiece {
  const box = element.getBoundingClientRect();
  const clip = element.closest(`[${clipAttribute}]`)?.getBoundingClientRect();
  const x = Math.round(box.x);
  const y = Math.round(Math.max(box.y, clip?.y ?? box.y));
  const height = Math.round(Math.min(box.bottom, clip?.bottom ?? box.bottom)) - y;
  const cornerRadius = Number.parseFloat(getComputedStyle(element).borderTopLeftRadius) || 0;
  // Of what is cut off so far nothing but an edge would be seen.
  const isGone = clip !== undefined && height < 2 * cornerRadius && height < Math.round(box.height);
  return {
    ...{ x, y, cornerRadius },
    width: Math.round(box.right) - x,
    height: isGone ? 0 : Math.max(0, height),
    takesPointer: element.matches(`[${hitAttribute}], ${floating}`),
  };
}

export const windowPieces = new WindowPieces((pieces) => window.ambient?.setPieces(pieces));

/** For an element that is drawn on the window's empty ground, or takes the pointer where others don't. */
export function usePiece<Member extends Element>(): RefObject<Member | null> {
  const element = useRef<Member>(null);
  useLayoutEffect(() => {
    const piece = element.current;
    if (!piece) return;
    windowPieces.add(piece);
    return () => windowPieces.remove(piece);
  }, []);
  return element;
}
