import { textFields } from "../components/field/text-fields.ts";
import { hasOwnTabKey, stepIntoRing, topTabRing } from "./tab-ring.ts";

/**
 * Keeps Tab from walking through the program's chrome, as in a native window. A region that needs
 * it says so with `data-allow-shell-tab-focus="true"`, a page that covers others with `tabRing`.
 */
export function installTabFocusGuard(page: Document) {
  /** Had the keyboard until it was disabled, as "Save" is by its press. Tab goes on from there. */
  let disabled: Element | null = null;
  const onFocusChange = ({ target, type }: FocusEvent) => {
    const isLost = type === "focusout" && target instanceof Element && target.matches(":disabled");
    disabled = isLost ? target : null;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.metaKey || event.ctrlKey || event.altKey) return;
    const target = event.target instanceof Element ? event.target : null;
    const region = target?.closest('[data-allow-shell-tab-focus="true"]');
    const isInField = target?.matches(`${textFields}, select`);
    const ring = region ? region.closest("[data-tab-ring]") : isInField ? null : topTabRing(page);
    if (ring && hasOwnTabKey(ring)) return;
    const isForBrowser = ring ? !stepIntoRing(ring, disabled ?? target, event.shiftKey) : region;
    if (isForBrowser) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const focused = page.activeElement;
    if (!ring && focused instanceof HTMLElement && !isInField) focused.blur();
  };
  page.addEventListener("focusin", onFocusChange, true);
  page.addEventListener("focusout", onFocusChange, true);
  page.addEventListener("keydown", onKeyDown, true);
}
