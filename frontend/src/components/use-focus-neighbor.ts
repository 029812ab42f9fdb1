import { type RefObject, useLayoutEffect } from "react";
import { passFocusOn, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";

/**
 * For a button in a list: when it goes, whoever has the keyboard there, or in its menu, gets it at the next one. Where
 * each stands in a row of its own, `kind` selects them in the section, whose first button takes the place of the last.
 */
export function useFocusNeighbor(button: RefObject<HTMLElement | null>, kind?: string) {
  useLayoutEffect(
    () => () => {
      const element = button.current;
      if (!element) return;
      const section = kind ? element.closest("section") : null;
      const neighbor = kind ? neighborInRows(element, kind) : neighborOf(element);
      // The neighbor may be the next to go.
      const leave = () => {
        const next = neighbor ?? section?.querySelector("button:enabled") ?? null;
        returnFocusTo({ element: next, caret: null });
      };
      if (document.activeElement === element) leave();
      else passFocusOn(element, leave);
    },
    [button, kind],
  );
}

function neighborOf(element: Element): Element | null {
  return firstBeside(element, (other) => (other.matches("button:enabled") ? other : null));
}

function neighborInRows(element: Element, kind: string): Element | null {
  for (let part: Element | null = element; part && !part.matches("section"); ) {
    const found = firstBeside(part, (row) => row.querySelector(kind));
    if (found) return found;
    part = part.parentElement;
  }
  return null;
}

/** After the element, or else before it. */
function firstBeside(element: Element, find: (other: Element) => Element | null): Element | null {
  for (const side of ["nextElementSibling", "previousElementSibling"] as const) {
    for (let other = element[side]; other; other = other[side]) {
      const found = find(other);
      if (found) return found;
    }
  }
  return null;
}
