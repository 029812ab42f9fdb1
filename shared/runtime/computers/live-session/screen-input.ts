import { isMacPlatform } from "../../ground/shortcuts/mac-platform.ts";
import {
  type CommandPress,
  commandKey,
  type SignKey,
  writesSign,
} from "../../ground/shortcuts/shortcut-keys.ts";

interface Size {
  width: number;
  height: number;
}

interface Box extends Size {
  left: number;
  top: number;
}

export interface ScreenPoint {
  x: number;
  y: number;
  /** Beside the picture it is the nearest point, for the end of what began on it. */
  isOnPicture: boolean;
}

/** Where a pointer is on a screen that is drawn whole, in its proportions, in the middle of a box. */
export function pointOnScreen(
  { clientX, clientY }: Pick<MouseEvent, "clientX" | "clientY">,
  box: Box,
  screen: Size,
): ScreenPoint {
  const scale = Math.min(box.width / screen.width, box.height / screen.height);
  const x = (clientX - box.left - (box.width - screen.width * scale) / 2) / scale;
  const y = (clientY - box.top - (box.height - screen.height * scale) / 2) / scale;
  return {
    x: within(x, screen.width),
    y: within(y, screen.height),
    isOnPicture: x >= 0 && y >= 0 && x < screen.width && y < screen.height,
  };
}

function within(position: number, length: number): number {
  return Math.max(0, Math.min(length - 1, Math.round(position)));
}

export function buttonOf({ button }: Pick<MouseEvent, "button">): "left" | "middle" | "right" {
  return button === 2 ? "right" : button === 1 ? "middle" : "left";
}

type KeyPress = SignKey & CommandPress & Pick<KeyboardEvent, "shiftKey">;

/** What a press types or, with a command key, names: a copy is "c" on every keyboard. */
export function keyOf(press: KeyPress): string {
  return press.ctrlKey || press.metaKey ? commandKey(press) : press.key;
}

/** The held modifiers, then the key itself. */
export function keysOf(press: KeyPress, isMac = isMacPlatform()): string[] {
  const { metaKey, ctrlKey, altKey, shiftKey } = press;
  const key = keyOf(press);
  // What has made another sign of the key, such as "@", is no command.
  const command = writesSign(press, isMac) ? {} : { meta: metaKey, control: ctrlKey, alt: altKey };
  const held = Object.entries({ ...command, shift: shiftKey });
  const modifiers = held.flatMap(([name, isHeld]) => (isHeld ? name : []));
  return [...new Set([...modifiers, [...key].length === 1 ? key : key.toLowerCase()])];
}

/** Such a press belongs to the page: only the paste that follows has the text. */
export function isPasteKey(press: KeyPress): boolean {
  if (press.key === "Insert") return press.shiftKey;
  return (press.metaKey || press.ctrlKey) && keyOf(press).toLowerCase() === "v";
}
