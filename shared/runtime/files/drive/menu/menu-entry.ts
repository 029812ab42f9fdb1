/*
 * Turns groups of entries into the items of a native menu, and a chosen id back into a call of its
 * entry's run.
 */
import type { NativeMenuItem } from "../../../../types/menu.ts";

export interface MenuEntry {
  id: string;
  label: string;
  enabled?: boolean;
  run(): void;
}

export interface DriveMenu {
  items: NativeMenuItem[];
  select(id: string): void;
}

/** Draws a line between groups that have any entries. */
export function menuOf(groups: readonly (readonly MenuEntry[])[]): DriveMenu {
  // Dropped first so that index > 0 means a line is due: [], [a], [b] gives a, line, b.
  const shown = groups.filter((group) => group.length > 0);
  return {
    items: shown.flatMap((group, index) => {
      const items = group.map(({ id, label, enabled }) => {
        return { type: "item", id, label, enabled } as const;
      });
      return index > 0 ? [{ type: "separator" } as const, ...items] : items;
    }),
    select: (chosen) => {
      shown
        .flat()
        .find(({ id }) => id === chosen)
        ?.run();
    },
  };
}
