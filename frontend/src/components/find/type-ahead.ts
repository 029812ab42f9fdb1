import { inlineLayerAttribute } from "#shared/runtime/ground/overlay/inline-keyboard.ts";
import { writesSign } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { FindBarStore } from "#shared/runtime/workspace/find/find-bar-store.ts";

/**
 * Until the field of a find bar has the keyboard, what is typed goes into its query, and not into the text that is
 * searched: the code of the bar may come late.
 */
export function typeAhead(tab: { readonly find: FindBarStore; closeFind(): void }) {
  const { find } = tab;
  // As in the field, the first key replaces what an open bar has.
  let typed = "";
  const waiting = new AbortController();
  const { signal } = waiting;
  const end = () => waiting.abort();
  const take = (event: KeyboardEvent) => {
    const { target, key, ctrlKey, metaKey } = event;
    const hasField = target instanceof Element && target.closest(`[${inlineLayerAttribute}]`);
    if (hasField || !find.open) return end();
    const isLetter = writesSign(event);
    if (event.isComposing || (!isLetter && (ctrlKey || metaKey))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    if (key === "Escape") return tab.closeFind();
    if (isLetter) typed += key;
    else if (key === "Backspace") typed = typed.slice(0, -1);
    else return;
    find.setQuery(typed);
  };
  window.addEventListener("keydown", take, { signal, capture: true });
  for (const type of ["focusin", "pointerdown", "blur"]) {
    window.addEventListener(type, end, { signal });
  }
}
