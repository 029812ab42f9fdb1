import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { TypedKey } from "../../contract.ts";
import type { HeldKey } from "../x11/x-chords.ts";

/** No key of a keyboard writes it. */
const noneLeft = "\uE000";

/** Comes after the last of several, which are one answer. */
const noneUnderWay = "\uE001";

/** By this a page tells such a key from those that the user presses meanwhile: only modifiers lie on two sides. */
const location = 2;
const heldLocation = 1;

/** Resolves when the last has come. */
export function typeAgain(session: DevToolsSession, keys: TypedKey[]): Promise<unknown> {
  for (const { key, code, keyCode, meta, control, alt, shift } of keys) {
    const modifiers = modifiersOf({ meta, control, alt, shift });
    const sign = key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
    const text = control || alt || meta ? undefined : sign;
    const pressed = { key, code, windowsVirtualKeyCode: keyCode, modifiers, location };
    const type = text ? "keyDown" : "rawKeyDown";
    session.tell("Input.dispatchKeyEvent", { type, text, ...pressed });
    session.tell("Input.dispatchKeyEvent", { type: "keyUp", ...pressed });
  }
  const key = keys.length === 0 ? noneLeft : noneUnderWay;
  return session.send("Input.dispatchKeyEvent", { type: "keyUp", key });
}

/** Resolves when it has acted. The display has kept it from Chromium, but lets the page hear when the user lets it go. */
export function typeHeld(session: DevToolsSession, key: HeldKey): Promise<unknown> {
  return session.send("Input.dispatchKeyEvent", {
    type: "rawKeyDown",
    key: key.key,
    code: key.code,
    windowsVirtualKeyCode: key.keyCode,
    modifiers: modifiersOf(key),
    autoRepeat: key.isRepeat,
    location: heldLocation,
  });
}

function modifiersOf({ alt, control, meta, shift }: Omit<TypedKey, "key" | "code">): number {
  return (alt ? 1 : 0) + (control ? 2 : 0) + (meta ? 4 : 0) + (shift ? 8 : 0);
}
