/*
 * Turns one find bar into palette actions that start and end a search and step through its
 * matches. Starting and ending go to the caller's callbacks, while the steps go straight to the
 * store. Each `canExecute` reads the store when it is called, so the list need not be built anew
 * when the bar opens or the query changes.
 */
import { t } from "@lingui/core/macro";
import { keywordsOf } from "../palette/keywords.ts";
import type { PaletteAction } from "../palette/palette-records.ts";
import type { FindBarStore } from "./find-bar-store.ts";

interface FindCommandOptions {
  idPrefix: string;
  startLabel: string;
  startKey?: string;
  find: FindBarStore;
  canStart(): boolean;
  onStart(): void;
  onEnd(): void;
}

/** What a kind of tab that can be searched offers to the command palette. */
export function findCommands(options: FindCommandOptions): PaletteAction[] {
  const { idPrefix, find } = options;
  const iconName = "magnifying-glass";
  const step = {
    iconName,
    keywords: [],
    showInPalette: false,
    // Asks for a query and not for a match, so a step reaches the driver even while the total is
    // 0.
    canExecute: () => find.query !== "",
  };
  return [
    {
      id: `${idPrefix}:find`,
      label: options.startLabel,
      iconName,
      keywords: keywordsOf(t`find, search, start`),
      shortcut: options.startKey ?? "mod+f",
      canExecute: () => !find.open && options.canStart(),
      onSelect: options.onStart,
    },
    {
      id: `${idPrefix}:end-find`,
      label: t`End search`,
      iconName: "x",
      keywords: keywordsOf(t`find, search, end, close`),
      canExecute: () => find.open,
      onSelect: options.onEnd,
    },
    {
      ...step,
      id: `${idPrefix}:find-next`,
      label: t`Find next`,
      shortcut: "mod+g",
      onSelect: () => find.next(),
    },
    {
      ...step,
      id: `${idPrefix}:find-prev`,
      label: t`Find previous`,
      shortcut: "mod+shift+g",
      onSelect: () => find.prev(),
    },
  ];
}
