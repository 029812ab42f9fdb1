import { textFields } from "../components/field/text-fields.ts";

/**
 * Keeps Tab from walking through the program's chrome, as in a native window. A region that needs
 * it says so with `data-allow-shell-tab-focus="true"`. Answers what removes the guard.
 */
export function installTabFocusGuard(page: Document): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.metaKey || event.ctrlKey || event.altKey) return;
    const target = event.target instanceof Element ? event.target : null;
    if (target?.closest('[data-allow-shell-tab-focus="true"]')) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const focused = page.activeElement;
    if (focused instanceof HTMLElement && !focused.matches(`${textFields}, select`)) focused.blur();
  };
  page.addEventListener("keydown", onKeyDown, { capture: true });
  return () => page.removeEventListener("keydown", onKeyDown, { capture: true });
}
