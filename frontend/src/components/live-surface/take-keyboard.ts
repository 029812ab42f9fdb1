import { isPasteKey } from "#shared/runtime/computers/live-session/screen-input.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";

interface Typing {
  /** A key goes down or up. */
  press(event: KeyboardEvent): void;
  /** A sign that no key has typed by itself, such as an accented one. */
  type(sign: string): void;
  paste(text: string): void;
}

const composingKeys = ["Dead", "Process", "Unidentified"];

/**
 * Takes what is typed in a viewer, once it was pressed. An unseen text field has the keyboard there: only in one does
 * the system compose text and paste, and the page leaves its keys alone.
 */
export function takeKeyboard(box: HTMLElement, { press, type, paste }: Typing): Disposer {
  const field = document.createElement("textarea");
  field.style.cssText =
    "position: absolute; top: 0; left: 0; width: 1px; height: 1em; border: 0; opacity: 0; resize: none; pointer-events: none";
  field.tabIndex = -1;
  field.spellcheck = false;
  box.append(field);
  const listening = new AbortController();
  const { signal } = listening;
  const focus = () => field.focus({ preventScroll: true });

  const onPointer = (event: MouseEvent) => {
    // Else the keyboard would go to what is pressed, and the middle button would scroll the page.
    event.preventDefault();
    // What the system shows while it composes text stands at the field.
    const { left, top } = box.getBoundingClientRect();
    field.style.translate = `${event.clientX - left}px ${event.clientY - top}px`;
    focus();
  };
  const onKey = (event: KeyboardEvent) => {
    if (isPasteKey(event) || event.isComposing || composingKeys.includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    press(event);
  };
  const takeText = () => {
    for (const sign of field.value) type(sign);
    field.value = "";
  };

  box.addEventListener("focus", focus, { signal });
  box.addEventListener("mousedown", onPointer, { signal, capture: true });
  field.addEventListener("keydown", onKey, { signal });
  field.addEventListener("keyup", onKey, { signal });
  field.addEventListener("compositionend", takeText, { signal });
  field.addEventListener(
    "input",
    (event) => {
      if (!(event as InputEvent).isComposing) takeText();
    },
    { signal },
  );
  field.addEventListener(
    "paste",
    (event) => {
      event.preventDefault();
      const text = event.clipboardData?.getData("text/plain");
      if (text) paste(text);
    },
    { signal },
  );
  return () => {
    listening.abort();
    field.remove();
  };
}
