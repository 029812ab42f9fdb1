/*
 * Two pure functions for the shortcut panel: one decides whether an entry fits the search, the
 * other writes the state of the keys as text to be copied.
 */
import { foldLetters } from "#shared/fold-letters.ts";
import type {
  ShortcutListItem,
  ShortcutStore,
} from "#shared/runtime/ground/shortcuts/shortcut-store.ts";
import { shortcutSymbols } from "../../components/tooltip/shortcut-labels.ts";

export type ShortcutDebugState = ShortcutStore["debugState"];

const tabKeys = ["meta+shift+[", "meta+shift+]", "ctrl+tab", "ctrl+shift+tab"];

export function shortcutMatchesQuery({ key, name }: ShortcutListItem, query: string): boolean {
  // Query and texts are folded alike, so the case of letters does not matter. A blank query
  // becomes empty after trimming, and every text contains that.
  const wanted = foldLetters(query.trim());
  return [name, shortcutSymbols(key), key].some((text) => foldLetters(text).includes(wanted));
}

export function shortcutDebugText({ hasOverlay, layers, activeScope, keys }: ShortcutDebugState) {
  const line = (key: string) => {
    // An unknown key gives 0, so the tab shortcuts are listed even when unregistered.
    const entry = keys.find((known) => known.key === key);
    return `  ${key}: ${entry?.count ?? 0}${entry?.global ? " global" : ""}`;
  };
  return [
    `hasOverlay: ${hasOverlay}`,
    `layers: ${layers.map(({ id, age }) => `${id} (${age}s)`).join(", ") || "(none)"}`,
    `activeScope: ${activeScope ?? "(none)"}`,
    "Tab shortcuts:",
    ...tabKeys.map(line),
    `All keys (${keys.length}):`,
    ...keys.map(({ key, passthrough }) => `${line(key)}${passthrough ? " passthrough" : ""}`),
  ].join("\n");
}
