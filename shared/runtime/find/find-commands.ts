import { t } from "@lingui/core/macro";
import type { FindBarStore } from "./find-bar-store.ts";

export interface FindCommand {
  id: string;
  label: string;
  icon: string;
  keywords: string[];
  shortcut?: string;
  inPalette: boolean;
  isEnabled(): boolean;
  run(): void;
}

interface FindCommandOptions {
  idPrefix: string;
  startLabel: string;
  find: FindBarStore;
  canStart(): boolean;
  onStart(): void;
  onEnd(): void;
}

/** What a kind of tab that can be searched offers to the command palette. */
export function findCommands(options: FindCommandOptions): FindCommand[] {
  const { idPrefix, find } = options;
  const icon = "magnifying-glass";
  const step = { icon, inPalette: false, isEnabled: () => find.query !== "" };
  return [
    {
      id: `${idPrefix}:find`,
      label: options.startLabel,
      icon,
      keywords: ["find", "search", "start"],
      shortcut: "mod+f",
      inPalette: true,
      isEnabled: () => !find.open && options.canStart(),
      run: options.onStart,
    },
    {
      id: `${idPrefix}:end-find`,
      label: t`End search`,
      icon: "x",
      keywords: ["find", "search", "end", "close"],
      inPalette: true,
      isEnabled: () => find.open,
      run: options.onEnd,
    },
    {
      ...step,
      id: `${idPrefix}:find-next`,
      label: t`Find next`,
      keywords: ["find", "next"],
      shortcut: "mod+g",
      run: () => find.next(),
    },
    {
      ...step,
      id: `${idPrefix}:find-prev`,
      label: t`Find previous`,
      keywords: ["find", "previous"],
      shortcut: "mod+shift+g",
      run: () => find.prev(),
    },
  ];
}
