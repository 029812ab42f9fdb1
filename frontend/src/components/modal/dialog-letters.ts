import { type RefObject, useEffect } from "react";
import { isLetter } from "#shared/runtime/ground/page/stray-letter.ts";
import { fieldIn, isWritable } from "#shared/runtime/ground/page/writing-place.ts";

const lists = "select, [role=listbox], [role=menu]";

/**
 * A letter that nothing in a dialog takes, as after a press on a button or beside all fields, goes to where the user has
 * written there last, or else to the first field.
 */
export function DialogLetters({ panel }: { panel: RefObject<HTMLElement | null> }) {
  useEffect(() => {
    const element = panel.current;
    if (!element) return;
    let written: HTMLElement | null = null;
    const listening = new AbortController();
    const { signal } = listening;
    const noteField = ({ target }: Event) => {
      if (isWritable(target)) written = target;
    };
    // The browser puts the letter into whatever has the keyboard once this has ended.
    const lead = (event: KeyboardEvent) => {
      const { defaultPrevented, target } = event;
      if (defaultPrevented || !isLetter(event, target === element) || isWritable(target)) return;
      if (!(target instanceof Element && element.contains(target)) || target.closest(lists)) return;
      const field = written?.checkVisibility() ? written : fieldIn(element);
      field?.focus({ preventScroll: true });
    };
    element.addEventListener("focusin", noteField, { signal });
    // After all keys of the dialog's content.
    window.addEventListener("keydown", lead, { signal });
    return () => listening.abort();
  }, [panel]);
  return null;
}
