import { textFields } from "#shared/runtime/ground/page/text-fields.ts";
import { followArrowKeys } from "./keyboard/arrow-keys.ts";
import { enterWebPage } from "./keyboard/enter-web-page.ts";
import { regionWalk } from "./keyboard/region-walk.ts";
import { hasOwnTabKey, stepIntoRing, topTabRing } from "./tab-ring.ts";

/**
 * Keeps Tab from walking through the program's chrome, as in a native window, unless the user has set out
 * on the way through it with F6. A part that needs Tab says so with `data-allow-shell-tab-focus="true"`, a page that covers others with `tabRing`.
 */
export function installTabFocusGuard(page: Document) {
  /**
   * What had the keyboard last in such a page, or where that was: "Save" is disabled by its press, and the
   * button that removes a row goes with it. Tab goes on from there.
   */
  const lastFocus = page.createRange();
  const onFocusIn = ({ target }: FocusEvent) => {
    if (target instanceof Element && target.closest("[data-tab-ring]"))
      lastFocus.selectNode(target);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.metaKey || event.ctrlKey || event.altKey) return;
    if (regionWalk.takeTab(event)) return stop(event);
    const target = event.target instanceof Element ? event.target : null;
    const region = target?.closest('[data-allow-shell-tab-focus="true"]');
    const isInField = target?.matches(`${textFields}, select`);
    const ring = region ? region.closest("[data-tab-ring]") : isInField ? null : topTabRing(page);
    if (ring && hasOwnTabKey(ring)) return;
    const isForBrowser = ring ? !stepIntoRing(ring, target, lastFocus, event.shiftKey) : region;
    if (isForBrowser) return;
    stop(event);
    if (ring || isInField) return;
    const focused = page.activeElement;
    if (focused instanceof HTMLElement) focused.blur();
    enterWebPage(event);
  };
  page.addEventListener("focusin", onFocusIn, true);
  page.addEventListener("keydown", onKeyDown, true);
  regionWalk.follow(page);
  followArrowKeys(page);
}

function stop(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
