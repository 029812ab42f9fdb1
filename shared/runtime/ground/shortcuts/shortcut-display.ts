/*
 * Turns a written shortcut into what the user reads, as a list of tokens or as one string. Each
 * part between plus signs is looked up in the platform's table, and a part that isn't listed, such
 * as a letter, is put in capitals.
 */
import { t } from "@lingui/core/macro";
import { isMacPlatform } from "./mac-platform.ts";

type DisplayPlatform = "mac" | "other";

const ownPlatform = (): DisplayPlatform => (isMacPlatform() ? "mac" : "other");

const arrows = {
  up: "↑",
  arrowup: "↑",
  down: "↓",
  arrowdown: "↓",
  left: "←",
  arrowleft: "←",
  right: "→",
  arrowright: "→",
};

const punctuation = {
  comma: ",",
  period: ".",
  slash: "/",
  backslash: "\\",
  equal: "=",
  bracketleft: "[",
  bracketright: "]",
};

/**
 * The keys are in lower case, as parts are lowered before the lookup. Off the Mac "mod" and "meta"
 * differ: the first reads Ctrl, the second Win.
 */
const tokens: Record<DisplayPlatform, Record<string, string>> = {
  mac: {
    ...arrows,
    ...punctuation,
    mod: "⌘",
    meta: "⌘",
    ctrl: "⌃",
    alt: "⌥",
    shift: "⇧",
    enter: "↵",
    backspace: "⌫",
    delete: "⌦",
    escape: "Esc",
    tab: "⇥",
    space: "␣",
    minus: "−",
  },
  other: {
    ...arrows,
    ...punctuation,
    mod: "Ctrl",
    meta: "Win",
    ctrl: "Ctrl",
    alt: "Alt",
    shift: "Shift",
    enter: "Enter",
    backspace: "Backspace",
    delete: "Delete",
    escape: "Esc",
    tab: "Tab",
    space: "Space",
    minus: "-",
  },
};

/** A shortcut as lists of commands spell it out. */
export function shortcutDisplayTokens(written: string, platform = ownPlatform()) {
  // Parts are not trimmed, so "mod + k" would miss the table. "Ctrl" is translated here and not in
  // the table, because the language is read when this runs.
  return written
    .split("+")
    .map((part) => tokens[platform][part.toLowerCase()] ?? part.toUpperCase())
    .map((name) => (name === "Ctrl" ? t`Ctrl` : name));
}

export function formatShortcutDisplay(written: string, platform = ownPlatform()): string {
  return shortcutDisplayTokens(written, platform).join(platform === "mac" ? "" : "+");
}
