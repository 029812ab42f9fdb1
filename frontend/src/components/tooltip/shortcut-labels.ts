/*
 * Turns a combo such as "mod+shift+k" into keycap labels for Mac or for other platforms, as a list
 * or as one joined string.
 */
import { t } from "@lingui/core/macro";
import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";

type Labels = Record<string, string>;

const macModifiers: Labels = { meta: "⌘", mod: "⌘", cmd: "⌘", ctrl: "⌃", alt: "⌥", shift: "⇧" };

/**
 * A function, so that the macro translates in the language active at each call, not at module
 * load.
 */
const otherModifiers = (): Labels => {
  const ctrl = t`Ctrl`;
  return { meta: ctrl, mod: ctrl, cmd: ctrl, ctrl, alt: "Alt", shift: "⇧" };
};

const keys: Labels = {
  escape: "Esc",
  arrowup: "↑",
  arrowdown: "↓",
  arrowleft: "←",
  arrowright: "→",
  enter: "↵",
  return: "↵",
  backspace: "⌫",
  delete: "⌦",
  tab: "⇥",
  comma: ",",
  period: ".",
  dot: ".",
  slash: "/",
};

/** The keycaps of a shortcut such as "mod+shift+k". */
export function shortcutKeyLabels(combo: string, isMac = isMacPlatform()): string[] {
  const labels = { ...keys, ...(isMac ? macModifiers : otherModifiers()) };
  // "mod++" splits into "mod" and two empty tokens, so one label remains; "f1" has no entry and
  // becomes "F1".
  return combo
    .split("+")
    .map((token) => token.trim().toLowerCase())
    .filter(Boolean)
    .map((token) => labels[token] ?? token.charAt(0).toUpperCase() + token.slice(1));
}

export function shortcutSymbols(combo: string, isMac?: boolean): string {
  // An undefined isMac lets the default parameter apply, which asks for the current platform.
  return shortcutKeyLabels(combo, isMac).join("");
}
