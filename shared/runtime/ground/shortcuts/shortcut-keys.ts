import type { ForwardedShortcut } from "../../../types/shell-shortcuts.ts";
import { isMacPlatform } from "./mac-platform.ts";

// A chord is a text such as "ctrl+shift+t": its modifiers in one order, then its main key. The
// shell writes chords in the same form, so that both sides compare plain texts.

const modifierOrder = ["meta", "ctrl", "alt", "shift"];

const modifierAliases: Record<string, string> = {
  meta: "meta",
  cmd: "meta",
  command: "meta",
  ctrl: "ctrl",
  control: "ctrl",
  alt: "alt",
  option: "alt",
  shift: "shift",
};

const keyWords: Record<string, string> = {
  comma: ",",
  period: ".",
  dot: ".",
  slash: "/",
  backslash: "\\",
  semicolon: ";",
  quote: "'",
  backquote: "`",
  backtick: "`",
  minus: "-",
  equal: "=",
  equals: "=",
};

/** Keys that count by their place whatever they type. */
const keysByCode: Record<string, string> = {
  BracketLeft: "[",
  BracketRight: "]",
  Space: "space",
  Tab: "tab",
};

/** What stands there on an English keyboard; on others it may be a letter, or another sign. */
const signsByCode: Record<string, string> = {
  Backquote: "`",
  Comma: ",",
  Period: ".",
  Quote: "'",
  Semicolon: ";",
  Slash: "/",
};

const keysByCharacter: Record<string, string> = { "{": "[", "}": "]", "?": "/", " ": "space" };

/**
 * The chord that an author wrote as "mod+shift+[" or "Ctrl+Comma". A modifier named twice stays
 * twice: "ctrl+mod+f" has a meaning on macOS alone, and elsewhere must not become "ctrl+f".
 */
export function normalizeShortcutKey(written: string, isMac = isMacPlatform()): string {
  const modifiers: string[] = [];
  let mainKey = "";
  for (const part of written.toLowerCase().split("+")) {
    const name = part.trim();
    const modifier = name === "mod" ? (isMac ? "meta" : "ctrl") : modifierAliases[name];
    if (modifier) modifiers.push(modifier);
    else mainKey = keyWords[name] ?? name;
  }
  modifiers.sort((a, b) => modifierOrder.indexOf(a) - modifierOrder.indexOf(b));
  return [...modifiers, mainKey].join("+");
}

export function shortcutKeyFromEvent(event: KeyboardEvent): string {
  const { code, metaKey, ctrlKey, altKey, shiftKey } = event;
  const key = metaKey || ctrlKey ? commandKey(event) : event.key;
  return chord(key, code, [metaKey, ctrlKey, altKey, shiftKey]);
}

export function normalizeForwardedInput(input: ForwardedShortcut): string {
  const { key, code, meta, control, alt, shift } = input;
  return chord(key, code, [meta, control, alt, shift]);
}

export type SignKey = Pick<
  KeyboardEvent,
  "key" | "altKey" | "ctrlKey" | "metaKey" | "getModifierState"
>;

/** Whether a key writes a sign, as "@" is Option+L on a German Mac, and is no command. */
export function writesSign(press: SignKey, isMac = isMacPlatform()): boolean {
  const { key, altKey, ctrlKey, metaKey } = press;
  // What a browser fills in by itself comes with keys that have no name.
  if (!/^.$/u.test(key) || metaKey) return false;
  if (isMac) return !ctrlKey;
  // On some layouts the right Alt key types signs, and counts as both.
  return !(ctrlKey || altKey) || press.getModifierState("AltGraph");
}

/** Whether a key belongs to the input method with which the user composes a character. */
export function isComposingKey(event: KeyboardEvent): boolean {
  // Some systems report the key that ends a composition only by this code.
  return event.isComposing || event.keyCode === 229;
}

/** Whether the shell types a key again that came too early for its page: no other lies there. */
export function isAgain({ location }: KeyboardEvent): boolean {
  return location === KeyboardEvent.DOM_KEY_LOCATION_RIGHT;
}

/** The modifiers that are held stand in `modifierOrder`. */
function chord(key: string, code = "", held: (boolean | undefined)[]): string {
  // On a German keyboard, among others, "/" needs Shift.
  const isTypedByShift = key === "/" && code !== "Slash";
  const modifiers = modifierOrder.filter(
    (name, index) => held[index] && !(isTypedByShift && name === "shift"),
  );
  return [...modifiers, mainKey(key, code, modifiers.includes("alt"))].join("+");
}

function mainKey(key: string, code: string, isAltHeld: boolean): string {
  // Zooms in wherever it stands, which may be the place of a bracket.
  if (key === "+") return "=";
  // With Alt, macOS types a character of its own: Option+T is "†".
  const isByPlace = isAltHeld || isForeignLetter(key);
  const placed = keysByCode[code] ?? (isByPlace ? englishKey(code) : undefined);
  // French and Czech keyboards write digits only with Shift. Of what they write without, chords have some signs.
  const digit = /^[^\d/=-]$/u.test(key) ? /^Digit(\d)$/.exec(code)?.[1] : undefined;
  return (placed ?? keysByCharacter[key] ?? digit ?? key).toLowerCase();
}

export type CommandPress = Pick<KeyboardEvent, "key" | "code"> &
  Partial<Pick<KeyboardEvent, "keyCode" | "altKey">>;

/** The key of a command: with a letter of another alphabet the one that an English keyboard has there. */
export function commandKey({ key, code, keyCode = 0, altKey }: CommandPress): string {
  // Hebrew has "'" on W, and Arabic "~" on Shift+Z. Where a Latin keyboard has such a sign, its code is no letter's.
  const letter = !altKey && /^\P{L}$/u.test(key) && /[A-Z]/.exec(String.fromCharCode(keyCode));
  if (letter) return letter[0].toLowerCase();
  return (isForeignLetter(key) && englishKey(code)?.toLowerCase()) || key;
}

function englishKey(code: string): string | undefined {
  return /^Key([A-Z])$/.exec(code)?.[1] ?? signsByCode[code];
}

/** A letter of another alphabet, in which no chord is written. */
function isForeignLetter(key: string): boolean {
  return /^\p{L}$/u.test(key) && !/\p{Script=Latin}/u.test(key);
}
