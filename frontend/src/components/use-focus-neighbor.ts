import { type RefObject, useLayoutEffect } from "react";
import { passFocusOn, returnFocusTo } from "#shared/runtime/page/focus.ts";

/** For a button in a list: when it goes, whoever has the keyboard there, or in its menu, gets it at the next one. */
export function useFocusNeighbor(button: RefObject<HTMLElement | null>) {
  useLayoutEffect(
    () => () => {
      const element = button.current;
      if (!element) return;
      const neighbor = neighborOf(element);
      // The neighbor may be the next to go.
      const leave = () => returnFocusTo({ element: neighbor, caret: null });
      if (document.activeElement === element) leave();
      else passFocusOn(element, leave);
    },
    [button],
  );
}

function neighborOf(element: Element): Element | null {
  for (const side of ["nextElementSibling", "previousElementSibling"] as const) {
    for (let other = element[side]; other; other = other[side]) {
      if (other.matches('button:enabled:not([aria-disabled="true"])')) return other;
    }
  }
  return null;
}
