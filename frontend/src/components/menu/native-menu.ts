import { isMacPlatform } from "#shared/runtime/ground/shortcuts/mac-platform.ts";
import { formatShortcutDisplay } from "#shared/runtime/ground/shortcuts/shortcut-display.ts";
import type { NativeMenuItem, NativeMenuItemSpec } from "#shared/types/menu.ts";
import type {} from "#shared/types/shell-bridge.ts";

export interface MenuPoint {
  x: number;
  y: number;
  /** The menu's key has asked for it there, and no right click. */
  isByKey?: boolean;
}

export function menuPointOf({ clientX, clientY, button }: MouseEvent): MenuPoint {
  return { x: clientX, y: clientY, isByKey: button < 0 };
}

/** Whether the system can draw a menu for this page. */
export function isNativeMenuAvailable(): boolean {
  return window.tovane?.menu?.showContextMenu !== undefined;
}

/** Answers the id of the chosen item; null when none was chosen. */
export async function showNativeMenu(
  items: readonly NativeMenuItem[],
  point: MenuPoint,
): Promise<string | null> {
  const chosen = await window.tovane?.menu?.showContextMenu?.(toNativeMenuItems(items), point);
  return chosen ?? null;
}

export function toNativeMenuItems(items: readonly NativeMenuItem[]): NativeMenuItemSpec[] {
  return items.map((item) => {
    if (item.type === "separator") return { type: "separator" };
    const { type, id, label, checked } = item;
    const enabled = item.enabled !== false;
    if (item.type === "item") {
      return { type, id, label, enabled, accelerator: toAccelerator(item.shortcut), checked };
    }
    return {
      type,
      id,
      label,
      enabled,
      items: toNativeMenuItems(item.items),
      ...(item.sublabel && { sublabel: item.sublabel }),
      ...(checked && { checked }),
    };
  });
}

const modifierNames: Record<string, string> = {
  "⌘": "CommandOrControl+",
  "⇧": "Shift+",
  "⌥": "Alt+",
  "⌃": "Control+",
};

const keyNames: Record<string, string> = {
  "↵": "Return",
  "⌫": "Backspace",
  "⌦": "Delete",
  "⎋": "Escape",
  "↑": "Up",
  "↓": "Down",
  "←": "Left",
  "→": "Right",
  "+": "Plus",
};

/** Writes a shortcut in symbols as the system's menus want it: "⇧⌘F" is "Shift+CommandOrControl+F". */
export function toAccelerator(shortcut: string | undefined): string | undefined {
  if (!shortcut) return undefined;
  const symbols = [...shortcut];
  const modifiers = symbols.map((symbol) => modifierNames[symbol] ?? "");
  const keys = symbols.map((symbol) =>
    symbol in modifierNames ? "" : (keyNames[symbol] ?? symbol),
  );
  return modifiers.join("") + keys.join("");
}

/** The same in a menu that the page draws. */
export function toDrawnShortcut(shortcut: string | undefined): string | undefined {
  if (isMacPlatform()) return shortcut;
  return toAccelerator(shortcut)?.replace("CommandOrControl", formatShortcutDisplay("mod"));
}

const buttonTypes = /^(button|checkbox|radio|submit|reset|file)$/;

/** Whether the target lies in a text that can be edited, which has an edit menu of its own. */
export function isEditableTarget(target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return false;
  const field = target.closest('input, textarea, [contenteditable=""], [contenteditable="true"]');
  if (field instanceof HTMLInputElement) {
    return !field.disabled && !field.readOnly && !buttonTypes.test(field.type);
  }
  if (field instanceof HTMLTextAreaElement) return !field.disabled && !field.readOnly;
  return field !== null;
}
