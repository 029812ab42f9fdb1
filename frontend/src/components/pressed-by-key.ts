import type { MouseEvent } from "react";

// A screen reader keeps Enter for itself, and has the browser press the button. Chromium makes a whole press of a mouse of
// that, but names no device for its click, and no button of the mouse is down.

/** Whether the keyboard belongs to what a click opens. */
export function isPressedByKey({ detail, isTrusted, nativeEvent }: MouseEvent): boolean {
  const isOfNoDevice =
    "sourceCapabilities" in nativeEvent && nativeEvent.sourceCapabilities === null;
  return detail === 0 || (isTrusted && isOfNoDevice);
}

/** Whether a hand has made this "pointerdown". Some pens can't tell how hard they are pressed. */
export function isByPointer({ pointerType, pressure }: PointerEvent): boolean {
  return pointerType !== "mouse" || pressure > 0;
}
