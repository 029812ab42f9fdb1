import type { PaletteRowLook, PaletteRowView } from "../../../types/palette.ts";

/** A command. Its list is built anew when anything that its texts say changes. */
export interface PaletteAction {
  id: string;
  label: string;
  sublabel?: string;
  /** As it is written for the shortcut store: "mod+shift+f". */
  shortcut?: string;
  iconName: string;
  keywords: readonly string[];
  /** While it answers false, the command is not listed and leaves its key to others. */
  canExecute?(): boolean;
  /** False keeps it out of the list of shortcuts and, unless it is a tab's, out of the palette. */
  showInPalette?: boolean;
  /** Never in the palette. */
  shortcutOnly?: boolean;
  onSelect(): void;
}

export interface PaletteScope {
  id: string;
  actions: readonly PaletteAction[];
}

export interface PalettePickerOption extends PaletteRowLook {
  keywords?: readonly string[];
}

/** A choice that another store has the palette offer. */
export interface PalettePicker {
  title?: string;
  placeholder?: string;
  options: readonly PalettePickerOption[];
  onSelect(id: string): void;
  onCancel?(): void;
}

/** A row with what choosing it does. Its `shortcut` is still as it was written. */
export interface PaletteResult extends Omit<PaletteRowView, "shortcutKeys" | "sectionLabel"> {
  /** Choosing it does not close the palette. */
  keepSheetOpen?: boolean;
  onSelect(): void;
}
