import type { MenuItem, TypedKey } from "./contract.ts";

/** Names that accelerators use for keys, where the key's own name is another. */
const keyNames: Record<string, string> = {
  esc: "escape",
  return: "enter",
  space: " ",
  up: "arrowup",
  down: "arrowdown",
  left: "arrowleft",
  right: "arrowright",
};

const modifierNames: Record<string, string> = {
  cmdorctrl: "control",
  commandorcontrol: "control",
  ctrl: "control",
  control: "control",
  cmd: "meta",
  command: "meta",
  super: "meta",
  meta: "meta",
  alt: "alt",
  option: "alt",
  shift: "shift",
};

/** The form in which accelerators and pressed keys are compared: "control+shift+t". */
export function chordOfAccelerator(accelerator: string): string {
  // The key that writes a plus sign is named by the sign that it writes without Shift.
  const words = accelerator
    .toLowerCase()
    .replace(/(\+|plus)$/, "shift+=")
    .split("+");
  const key = words.pop() as string;
  const modifiers = new Set(words.map((word) => modifierNames[word] ?? word));
  const order = ["meta", "control", "alt", "shift"].filter((name) => modifiers.has(name));
  return [...order, keyNames[key] ?? key].join("+");
}

/** Runs in pages too, from its source text: it uses nothing around it. */
export function chordOfKey({ key, code, meta, control, alt, shift }: TypedKey): string {
  // With Shift or Alt the same key writes another sign.
  const signs =
    "Backquote` Minus- Equal= BracketLeft[ BracketRight] Backslash\\ Semicolon; Quote' Comma, Period. Slash/";
  const sign = signs.split(" ").find((entry) => entry.slice(0, -1) === code);
  // A key that writes no Latin letter is known by its place.
  const placed = key > "\x7f" ? /^Key([A-Z])$/.exec(code)?.[1] : undefined;
  const name = sign?.slice(-1) ?? /^Digit(\d)$/.exec(code)?.[1] ?? (placed ?? key).toLowerCase();
  const modifiers = [meta && "meta+", control && "control+", alt && "alt+", shift && "shift+"];
  return modifiers.filter(Boolean).join("") + name;
}

/** Pages do these by themselves, and many have an undo of their own. */
const editingChords = /^control\+([acvxz]|shift\+z)$/;

/** The items that a chord chooses, by chord; hidden and disabled ones have none. */
export function itemsByChord(items: MenuItem[]): Map<string, MenuItem> {
  const found = new Map<string, MenuItem>();
  for (const item of items) {
    if (item.visible === false || item.enabled === false) continue;
    const chord = chordOfAccelerator(item.accelerator ?? "");
    if (chord && !editingChords.test(chord)) found.set(chord, item);
    for (const [chord, inner] of itemsByChord(item.items ?? [])) found.set(chord, inner);
  }
  return found;
}
