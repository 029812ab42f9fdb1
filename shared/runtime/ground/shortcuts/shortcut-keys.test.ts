/*
 * Checks that written shortcuts and typed keys come to the same kind of name, with the modifiers
 * in the order meta, ctrl, alt, shift and the key last, so that they can be compared as strings.
 * The tables go through keyboard layouts on which the sign, the place of the key and its key code
 * disagree, and show which of them counts. Further tests tell a key that writes a sign from a
 * chord, and check how a shortcut is displayed.
 */
import { expect, test } from "vitest";
import type { ForwardedShortcut } from "../../../types/shell-shortcuts.ts";
import { formatShortcutDisplay } from "./shortcut-display.ts";
import {
  normalizeForwardedInput,
  normalizeShortcutKey,
  type SignKey,
  shortcutKeyFromEvent,
  writesSign,
} from "./shortcut-keys.ts";

// "mod" becomes meta on macOS and ctrl elsewhere, while "cmd" is meta on both. That is why
// "ctrl+mod+f" has ctrl twice off the Mac, and so differs from "ctrl+f".
test.each([
  ["mod+shift+[", "meta+shift+[", "ctrl+shift+["],
  ["Shift + Mod + Comma", "meta+shift+,", "ctrl+shift+,"],
  ["option+control+cmd+ArrowDown", "meta+ctrl+alt+arrowdown", "meta+ctrl+alt+arrowdown"],
  // Full screen on macOS; elsewhere it must not take the key of "find".
  ["ctrl+mod+f", "meta+ctrl+f", "ctrl+ctrl+f"],
])("reads the written shortcut %s", (written, onMac, elsewhere) => {
  expect(normalizeShortcutKey(written, true)).toBe(onMac);
  expect(normalizeShortcutKey(written, false)).toBe(elsewhere);
});

// Shift is left out of the name where it only serves to write the sign: "/" on Digit7 gives
// "ctrl+/". With "?" on Slash it stays, since the key is named by its unshifted sign.
test.each<[Omit<ForwardedShortcut, "type">, string]>([
  [{ key: "{", code: "BracketLeft", meta: true, shift: true }, "meta+shift+["],
  [{ key: "?", code: "Slash", shift: true }, "shift+/"],
  [{ key: "†", code: "KeyT", alt: true }, "alt+t"],
  // German: the place of "/" has "-", and zooms out.
  [{ key: "-", code: "Slash", control: true }, "ctrl+-"],
  [{ key: "+", code: "BracketRight", control: true }, "ctrl+="],
  [{ key: "+", code: "NumpadAdd", control: true }, "ctrl+="],
  [{ key: "_", code: "Slash", control: true, shift: true }, "ctrl+shift+_"],
  [{ key: "/", code: "Digit7", control: true, shift: true }, "ctrl+/"],
  [{ key: "?", code: "Slash", control: true, shift: true }, "ctrl+shift+/"],
  // Russian, Ukrainian and Greek.
  [{ key: "л", code: "KeyK", control: true }, "ctrl+k"],
  [{ key: "Т", code: "KeyN", control: true, shift: true }, "ctrl+shift+n"],
  [{ key: "б", code: "Comma", control: true }, "ctrl+,"],
  [{ key: "і", code: "KeyS", control: true }, "ctrl+s"],
  [{ key: "κ", code: "KeyK", control: true }, "ctrl+k"],
  // French: the letter counts, not its place.
  [{ key: "a", code: "KeyQ", control: true }, "ctrl+a"],
  // French and Czech: digits need Shift. Without it, two of their keys zoom.
  [{ key: "&", code: "Digit1", control: true }, "ctrl+1"],
  [{ key: "ě", code: "Digit2", control: true }, "ctrl+2"],
  [{ key: "-", code: "Digit6", control: true }, "ctrl+-"],
  [{ key: "+", code: "Digit1", control: true }, "ctrl+="],
  [{ key: " ", code: "Space", control: true }, "ctrl+space"],
  [{ key: "Tab", code: "Tab", control: true, shift: true }, "ctrl+shift+tab"],
  [{ key: "Escape", code: "Escape" }, "escape"],
])("names the chord of a typed key: %j", (input, chord) => {
  // One input is read both as a DOM event and as the shell forwards it, and the two must agree.
  // The event has no keyCode here, so key and code alone decide.
  const { key, code, meta, control, alt, shift } = input;
  const event = { key, code, metaKey: meta, ctrlKey: control, altKey: alt, shiftKey: shift };
  expect(shortcutKeyFromEvent(event as KeyboardEvent)).toBe(chord);
  expect(normalizeForwardedInput({ type: "keyDown", ...input })).toBe(chord);
});

// A keyCode from 65 to 90 names a letter, which then wins over the sign: 87 is W, though the key
// writes an apostrophe. Dvorak's comma has 188 and the German slash 55, so there the sign stays,
// even at the place of W.
test.each([
  ["'", "KeyW", 87, false, "ctrl+w", "Hebrew"],
  ["/", "KeyL", 76, true, "ctrl+shift+l", "Arabic"],
  ["~", "KeyZ", 90, true, "ctrl+shift+z", "Arabic"],
  ["ि", "KeyF", 70, false, "ctrl+f", "Hindi"],
  [",", "KeyW", 188, false, "ctrl+,", "Dvorak"],
  ["/", "Digit7", 55, true, "ctrl+/", "German"],
])("knows by %s on %s, with the code %i, a letter's key", (key, code, keyCode, shiftKey, chord) => {
  const event = { key, code, keyCode, shiftKey, ctrlKey: true };
  expect(shortcutKeyFromEvent(event as KeyboardEvent)).toBe(chord);
});

test.each<[key: string, held: string[], onMac: boolean, elsewhere: boolean]>([
  ["ß", [], true, true],
  // German: on macOS it is Option+L, elsewhere the right Alt key and Q, which may count as both.
  ["@", ["altKey"], true, false],
  ["@", ["altKey", "ctrlKey", "AltGraph"], false, true],
  ["c", ["ctrlKey"], false, false],
  ["ˆ", ["altKey", "metaKey"], false, false],
  ["Dead", ["altKey"], false, false],
])("knows whether the key %s with %j writes a sign", (key, held, onMac, elsewhere) => {
  const modifiers = Object.fromEntries(held.map((name) => [name, true]));
  // AltGraph has no property of its own on an event, so getModifierState answers from the same
  // list of held keys.
  const press = { key, ...modifiers, getModifierState: (name: string) => name in modifiers };
  const answers = [true, false].map((isMac) => writesSign(press as SignKey, isMac));
  expect(answers).toEqual([onMac, elsewhere]);
});

test("spells a shortcut as the platform does", () => {
  expect(formatShortcutDisplay("mod+shift+k", "mac")).toBe("⌘⇧K");
  expect(formatShortcutDisplay("mod+shift+k", "other")).toBe("Ctrl+Shift+K");
});
