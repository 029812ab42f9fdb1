import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { tabStopsIn } from "../tab-ring.ts";
import { placeTowards } from "./arrow-steps.ts";

/** Has the arrow keys lead from control to control in every list that is marked with `data-arrow-list`. */
export function followArrowKeys(page: Document) {
  page.addEventListener("keydown", (event) => {
    const list = event.target instanceof Element && event.target.closest("[data-arrow-list]");
    if (list) stepByArrow(event, list);
  });
}

/** Leads to the control that lies in the direction of the key, if the key is an arrow and nobody else wants it. */
export function stepByArrow(event: KeyboardEvent, part: Element) {
  const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey } = event;
  const target = event.target as Element;
  if (defaultPrevented || altKey || ctrlKey || metaKey || shiftKey) return;
  // The others move the caret, and an input method has all of them choose a word.
  if (target.matches(textFields) && (key !== "ArrowDown" || isComposingKey(event))) return;

  const { top, left } = part.getBoundingClientRect();
  const start = { top, left, bottom: top };
  const from = part.contains(target) ? target.getBoundingClientRect() : start;
  const stops = tabStopsIn(part).map((stop) => {
    const place = stop.getBoundingClientRect();
    return { stop, top: place.top, bottom: place.bottom, left: place.left };
  });
  const next = placeTowards(key, from, stops);
  if (!next) return;
  event.preventDefault();
  next.stop.focus();
}
