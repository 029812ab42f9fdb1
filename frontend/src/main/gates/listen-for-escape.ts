import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

/** Hears Escape wherever the keyboard is in the page, and takes the key from nobody. */
export function listenForEscape(listener: () => void): Disposer {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Escape" && !isComposingKey(event)) listener();
  };
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}
