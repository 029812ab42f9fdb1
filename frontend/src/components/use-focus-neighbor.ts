import { type RefObject, useLayoutEffect } from "react";
import { passFocusOn, returnFocusTo } from "#shared/runtime/ground/page/focus.ts";
import { isByPointer } from "./pressed-by-key.ts";

/** Whose last press was one of the mouse. */
let usesMouse = false;
for (const type of ["keydown", "pointerdown"] as const) {
  const note = (press: KeyboardEvent | PointerEvent) => {
    usesMouse = "pointerType" in press && isByPointer(press);
  };
  window.addEventListener(type, note, true);
}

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
      const isBesideMessage = !element.closest("[data-tab-ring], [role=dialog]");
      // The neighbor may be the next to go.
      const leave = () => {
        // A message may be on its way, and the Enter that is to send it would open the next row.
        if (usesMouse && isBesideMessage) return;
        const next = neighbor ?? firstButtonAround(element, section);
        returnFocusTo({ element: next, caret: null });
      };
      if (document.activeElement !== element) passFocusOn(element, leave);
      // What a long list has scrolled out of sight is still there, and the next key would press another one.
      else if (isInWindow(element)) leave();
    },
    [button, kind],
  );
}

function isInWindow(element: Element): boolean {
  const { top, bottom } = element.getBoundingClientRect();
  return bottom >= 0 && top <= window.innerHeight;
}

/** In the section, or else in the one around it. The button that goes may still be there. */
function firstButtonAround(leaving: Element, section: Element | null | undefined): Element | null {
  if (!section) return null;
  const buttons = [...section.querySelectorAll("button:enabled")];
  const first = buttons.find((button) => button !== leaving);
  return first ?? firstButtonAround(leaving, section.parentElement?.closest("section"));
}

function neighborOf(element: Element): Element | null {
  return firstBeside(element, (other) =>
    other.matches('button:enabled, [tabindex="0"]') ? other : null,
  );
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
