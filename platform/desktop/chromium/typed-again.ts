import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { TypedKey } from "../contract.ts";

/** No key of a keyboard writes it. */
const noneLeft = "\uE000";

/** By this a page tells such a key from those that the user presses meanwhile: only modifiers lie on two sides. */
const location = 2;

export function typeAgain(session: DevToolsSession, keys: TypedKey[]) {
  if (keys.length === 0) session.tell("Input.dispatchKeyEvent", { type: "keyUp", key: noneLeft });
  for (const { key, code, keyCode, meta, control, alt, shift } of keys) {
    const modifiers = (alt ? 1 : 0) + (control ? 2 : 0) + (meta ? 4 : 0) + (shift ? 8 : 0);
    const sign = key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
    const text = control || alt || meta ? undefined : sign;
    const pressed = { key, code, windowsVirtualKeyCode: keyCode, modifiers, location };
    const type = text ? "keyDown" : "rawKeyDown";
    session.tell("Input.dispatchKeyEvent", { type, text, ...pressed });
    session.tell("Input.dispatchKeyEvent", { type: "keyUp", ...pressed });
  }
}
