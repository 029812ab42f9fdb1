import type { MenuControlsAction, MenuEntry } from "#shared/types/menu.ts";

/** The same entries without their callbacks, as they cross to another page. */
export function menuEntriesToWire(entries: readonly MenuEntry[]): MenuEntry[] {
  return entries.map((entry) => {
    switch (entry.type) {
      case "item": {
        const { onSelect: _, ...item } = entry;
        return item;
      }
      case "submenu":
        return { ...entry, items: menuEntriesToWire(entry.items) };
      case "controls":
        return {
          ...entry,
          leadingAction: actionToWire(entry.leadingAction),
          trailingAction: actionToWire(entry.trailingAction),
        };
      default:
        return entry;
    }
  });
}

function actionToWire({ id, label }: MenuControlsAction): MenuControlsAction {
  return { id, label };
}

/** Runs what the entry of this id does, wherever in the submenus it stands. */
export function selectMenuItem(entries: readonly MenuEntry[], itemId: unknown): boolean {
  return entries.some((entry) => {
    if (entry.type === "submenu") return selectMenuItem(entry.items, itemId);
    if (entry.type !== "item" || entry.id !== itemId) return false;
    entry.onSelect?.();
    return true;
  });
}

/** The same for a button of a controls row. */
export function invokeMenuControl(entries: readonly MenuEntry[], actionId: unknown): boolean {
  return entries.some((entry) => {
    if (entry.type === "submenu") return invokeMenuControl(entry.items, actionId);
    if (entry.type !== "controls") return false;
    const action = [entry.leadingAction, entry.trailingAction].find(({ id }) => id === actionId);
    action?.onSelect?.();
    return action !== undefined;
  });
}
