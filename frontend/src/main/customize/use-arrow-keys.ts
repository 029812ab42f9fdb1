import { type RefObject, useEffect } from "react";
import { isComposingKey } from "#shared/runtime/shortcuts/shortcut-keys.ts";
import { textFields } from "../../components/field/text-fields.ts";
import { tabStopsIn } from "../tab-ring.ts";
import { placeTowards } from "./arrow-steps.ts";

/** Has the arrow keys lead from control to control, where Tab does something else. */
export function useArrowKeys(pageRef: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey } = event;
      const page = pageRef.current;
      const target = event.target as Element;
      if (!page || defaultPrevented || altKey || ctrlKey || metaKey || shiftKey) return;
      if (!page.contains(target) && target !== document.body) return;
      // The others move the caret, and an input method has all of them choose a word.
      if (target.matches(textFields) && (key !== "ArrowDown" || isComposingKey(event))) return;

      const { top, left } = page.getBoundingClientRect();
      const start = { top, left, bottom: top };
      const from = target === document.body ? start : target.getBoundingClientRect();
      const stops = tabStopsIn(page).map((stop) => {
        const place = stop.getBoundingClientRect();
        return { stop, top: place.top, bottom: place.bottom, left: place.left };
      });
      const next = placeTowards(key, from, stops);
      if (!next) return;
      event.preventDefault();
      next.stop.focus();
    };
    document.addEventListener("keydown", onKeyDown);
    return () => document.removeEventListener("keydown", onKeyDown);
  }, [pageRef]);
}
