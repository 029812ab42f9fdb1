import { type RefObject, useEffect, useEffectEvent } from "react";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { usePortalContainer } from "../../components/overlay/inside-panel.ts";

interface DialogKeys {
  /** Answers whether the key has done something. */
  onKey(event: KeyboardEvent): boolean;
  /** Its element needs the `ownEscapeAttribute`. */
  onEscape(): void;
}

/** The keys of a dialog, wherever in it the focus is, while no other dialog lies above. */
export function useDialogKeys(element: RefObject<HTMLElement | null>, keys: DialogKeys) {
  const layer = usePortalContainer();

  const isMine = (event: KeyboardEvent) => {
    const dialogs = (layer ?? document).querySelectorAll('[role="dialog"]');
    const top = dialogs[dialogs.length - 1];
    return !isComposingKey(event) && (!top || top.contains(element.current));
  };
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === "Escape" || event.defaultPrevented || !isMine(event)) return;
    if (keys.onKey(event)) event.preventDefault();
  });
  const onEscapeDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== "Escape" || !isMine(event)) return;
    event.preventDefault();
    event.stopPropagation();
    keys.onEscape();
  });

  useEffect(() => {
    document.addEventListener("keydown", onKeyDown);
    // Before the dialog's frame, which would close it.
    window.addEventListener("keydown", onEscapeDown, { capture: true });
    return () => {
      document.removeEventListener("keydown", onKeyDown);
      window.removeEventListener("keydown", onEscapeDown, { capture: true });
    };
  }, []);
}
