/*
 * Checks the labels of shortcuts with the Mac flag passed outright, so that the results don't
 * depend on the machine that runs the tests.
 */
import { expect, test } from "vitest";
import { shortcutKeyLabels, shortcutSymbols } from "./shortcut-labels.ts";

test.each([
  ["mod+shift+k", "⌘⇧K", "Ctrl⇧K"],
  ["alt+ArrowUp", "⌥↑", "Alt↑"],
  ["mod+comma", "⌘,", "Ctrl,"],
  ["mod+/", "⌘/", "Ctrl/"],
  ["f1", "F1", "F1"],
  ["mod++", "⌘", "Ctrl"],
  ["", "", ""],
])("labels the keys of %j", (combo, onMac, elsewhere) => {
  expect(shortcutSymbols(combo, true)).toBe(onMac);
  expect(shortcutSymbols(combo, false)).toBe(elsewhere);
});

test("gives each key a cap of its own", () => {
  // Spaces around a token and its letter case make no difference.
  expect(shortcutKeyLabels(" Shift + Enter ", false)).toEqual(["⇧", "↵"]);
});
