const tierPriorities = { reserved: 1000, tovane: 800, extension: 600, page: 400 };

export type ShortcutTier = keyof typeof tierPriorities;

/** Of the scopes that bind a chord, the one of the highest tier is asked first. */
export function tierPriority(tier: ShortcutTier): number {
  return tierPriorities[tier] ?? 0;
}

const digits = ["1", "2", "3", "4", "5", "6", "7", "8", "9"];

/** The program's and the system's own chords: only a scope of the tier "reserved" may bind them. */
export const reservedKeys: readonly string[] = [
  "meta+t",
  "meta+w",
  "meta+shift+t",
  "meta+l",
  "meta+r",
  "meta+shift+r",
  "meta+f",
  ...digits.map((digit) => `meta+${digit}`),
  "meta+arrowleft",
  "meta+arrowright",
  "meta+,",
  "meta+k",
  "meta+shift+x",
  "meta+shift+enter",
  "meta+shift+p",
  "meta+n",
  "meta+shift+n",
  "meta+q",
  "meta+h",
  "meta+m",
  "meta+tab",
  "alt+tab",
  "alt+shift+tab",
  "ctrl+space",
  "ctrl+shift+space",
  "meta+shift+arrowleft",
  "meta+shift+arrowright",
  "ctrl+t",
  "ctrl+w",
  "ctrl+shift+t",
  "ctrl+l",
  "ctrl+r",
  "ctrl+shift+r",
  "ctrl+f",
  "ctrl+shift+enter",
  ...digits.map((digit) => `ctrl+${digit}`),
  "ctrl+,",
  "ctrl+k",
  "ctrl+shift+x",
  "ctrl+n",
  "ctrl+shift+n",
];

const reserved = new Set(reservedKeys);

export function isReservedKey(key: string): boolean {
  return reserved.has(key);
}

const textEditing = new Set(
  ["meta", "ctrl"].flatMap((modifier) =>
    ["a", "c", "v", "x", "z", "shift+z", "arrowleft", "arrowright"].map(
      (key) => `${modifier}+${key}`,
    ),
  ),
);

/** In a shell they edit the line, fetch earlier ones, and stop programs. On macOS the program has other chords. */
export function isShellKey(key: string): boolean {
  return /^ctrl\+[a-z]$/.test(key);
}

/** Whether a text field keeps this chord for itself. */
export function isTextEditingKey(key: string): boolean {
  return textEditing.has(key);
}

const ofTabs = new Set([
  "ctrl+tab",
  "ctrl+shift+tab",
  "ctrl+f4",
  // Plain F6 is for the programs in a terminal.
  "ctrl+f6",
  "ctrl+shift+f6",
  ...["meta", "ctrl"].flatMap((modifier) =>
    ["w", "shift+w", "shift+t", "shift+[", "shift+]", ...digits].map((key) => `${modifier}+${key}`),
  ),
]);

/** Whether the chord changes, opens or closes tabs, or leads out of one, wherever the keyboard is. */
export function isTabKey(key: string): boolean {
  return ofTabs.has(key);
}
