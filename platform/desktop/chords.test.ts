import { expect, test } from "vitest";
import { chordOfAccelerator, chordOfKey } from "./chords.ts";
import type { KeyPress } from "./contract.ts";

// The modifiers are written as they are held; the last word is the key's code.
test.for<[accelerator: string, key: string, held: string]>([
  ["CmdOrCtrl+Q", "q", "control KeyQ"],
  ["CommandOrControl+Shift+T", "T", "control shift KeyT"],
  ["CmdOrCtrl+Shift+`", "~", "control shift Backquote"],
  ["CmdOrCtrl+Plus", "+", "control shift Equal"],
  ["CmdOrCtrl+,", ",", "control Comma"],
  ["Alt+Shift+2", "@", "alt shift Digit2"],
  ["Alt+Left", "ArrowLeft", "alt ArrowLeft"],
  ["F11", "F11", "F11"],
  // Where keys lie elsewhere, the letter counts and not its place.
  ["Ctrl+Z", "z", "control KeyW"],
  // The place counts where a key writes none of the letters that accelerators have.
  ["Ctrl+T", "е", "control KeyT"],
])("%s is chosen by %s", ([accelerator, key, held]) => {
  const words = held.split(" ");
  const [control, alt, shift] = ["control", "alt", "shift"].map((name) => words.includes(name));
  const press = { key, code: words.at(-1), meta: false, control, alt, shift } as KeyPress;
  expect(chordOfKey(press)).toBe(chordOfAccelerator(accelerator));
});
