/*
 * Joins three sources into one `ModifierHoldState`: key events of the page, keys forwarded by the
 * shell, and the shell's modifier flags. Losing the window, hiding the page or a pointer press
 * without the modifier clears the state. One disposer undoes all of it and clears the state too.
 */
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import { type Disposer, Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import type { ForwardedShortcut } from "#shared/types/shell-shortcuts.ts";
import type { ModifierHoldState } from "./modifier-hold-state.ts";

/** Feeds the state from the page's keys and the shell's. A key-up may never come, so much else ends a hold. */
export function followModifiers(state: ModifierHoldState): Disposer {
  const isMac = isMacPlatform();
  const onKey = (event: KeyboardEvent) => state.applyKeyboard(event, isMac);
  // Brings a forwarded key into the shape of a page event. Any type other than `keyup`, in
  // whatever case, counts as a press.
  const onForwarded = ({ type, key = "", code, meta, control, alt, shift }: ForwardedShortcut) =>
    state.applyKeyboard(
      {
        type: type.toLowerCase() === "keyup" ? "keyup" : "keydown",
        key,
        code,
        metaKey: Boolean(meta),
        ctrlKey: Boolean(control),
        altKey: Boolean(alt),
        shiftKey: Boolean(shift),
      },
      isMac,
    );
  // A press without the modifier shows that its key-up was missed; with it, the hold goes on.
  const onPointerDown = (event: PointerEvent) =>
    (isMac ? event.metaKey : event.ctrlKey) || state.clear();

  const listening = new AbortController();
  const { signal } = listening;
  // Capturing at the window hears the key before a handler further down can stop it.
  window.addEventListener("keydown", onKey, { signal, capture: true });
  window.addEventListener("keyup", onKey, { signal, capture: true });
  window.addEventListener("pointerdown", onPointerDown, { signal, capture: true });
  // Not capturing, since `blur` does not bubble: otherwise each field losing focus would end the
  // hold as well.
  window.addEventListener("blur", () => state.clear(), { signal });
  document.addEventListener("visibilitychange", () => document.hidden && state.clear(), { signal });

  const disposers = new Disposers();
  disposers.add(
    () => listening.abort(),
    window.tovane?.onShortcutForward?.(onForwarded),
    window.tovane?.onModifierFlags?.((flags) => state.applyModifierFlags(flags, isMac)),
    () => state.clear(),
  );
  return () => disposers.dispose();
}
