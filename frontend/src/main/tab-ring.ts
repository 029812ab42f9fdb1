import { textFields } from "#shared/runtime/ground/page/text-fields.ts";

/** For a page that covers others: Tab leads into it from anywhere else, and then goes round in it. */
export const tabRing = { "data-allow-shell-tab-focus": "true", "data-tab-ring": "" } as const;
/** The same for a page that does something of its own at Tab. */
export const ownTabKey = { ...tabRing, "data-tab-ring": "own-key" } as const;

const focusable = `a[href], button, select, iframe, ${textFields}, [tabindex]`;

/** The page that covers all others, if one does. */
export function topTabRing(page: Document): Element | undefined {
  return [...page.querySelectorAll("[data-tab-ring]")].filter(isReachable).at(-1);
}

export function hasOwnTabKey(ring: Element): boolean {
  return ring.getAttribute("data-tab-ring") === ownTabKey["data-tab-ring"];
}

/**
 * Moves the focus into the page, or from its one end to the other. Between them the browser does it, unless nothing
 * there has the keyboard any more.
 */
export function stepIntoRing(
  ring: Element,
  from: Element | null,
  lastFocus: Range,
  isBackward: boolean,
): boolean {
  // A frame is a ring by itself, whose stops are its own.
  const stops = [...(isTabStop(ring) ? [ring] : []), ...tabStopsIn(ring)];
  if (isBackward) stops.reverse();
  const isWithin = from !== null && from !== ring && ring.contains(from);
  const last = stops.at(-1);
  const ahead = isBackward ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  if (isWithin && last && from.compareDocumentPosition(last) & ahead) return false;
  const side = isBackward ? -1 : 1;
  const next = !isWithin && stops.find((stop) => lastFocus.comparePoint(stop, 0) === side);
  (next || stops[0])?.focus();
  return true;
}

/** What can have the keyboard there, in the order of the page. */
export function tabStopsIn(part: Element): HTMLElement[] {
  return [...part.querySelectorAll(focusable)].filter(isTabStop);
}

function isTabStop(element: Element): element is HTMLElement {
  if (!(element instanceof HTMLElement)) return false;
  return element.tabIndex >= 0 && !element.matches(":disabled") && isReachable(element);
}

export function isReachable(element: Element): boolean {
  const isInView = element.checkVisibility({ visibilityProperty: true });
  return isInView && !element.closest('[inert], [aria-hidden="true"]');
}
