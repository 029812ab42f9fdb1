import type { AvatarKind } from "./avatar.ts";

interface RowBase {
  id: string;
  label: string;
  /** The address of an image, or the name of a glyph. */
  icon?: string;
  disabled?: boolean;
  /** Without a value the row has no place for a check mark. */
  checked?: boolean;
}

export interface MenuItem extends RowBase {
  type: "item";
  /** Shown as it is written. */
  shortcut?: string;
  destructive?: boolean;
  onSelect?(): void;
}

export interface MenuSubmenu extends RowBase {
  type: "submenu";
  sublabel?: string;
  items: readonly MenuEntry[];
}

export interface MenuControlsAction {
  id: string;
  label: string;
  onSelect?(): void;
}

/** A value between two buttons that change it; the menu stays open. */
export interface MenuControls {
  type: "controls";
  id: string;
  label: string;
  valueLabel: string;
  leadingAction: MenuControlsAction;
  trailingAction: MenuControlsAction;
}

/** Names the space and account that the menu belongs to. */
export interface MenuIdentity {
  type: "identity";
  id: string;
  label: string;
  description?: string;
  avatar: { seed: string; label: string; src?: string | null; kind: AvatarKind };
}

/** One row of a menu. What crosses to another page has no callbacks. */
export type MenuEntry =
  | MenuItem
  | MenuSubmenu
  | MenuControls
  | MenuIdentity
  | { type: "separator"; id: string }
  | { type: "label"; id: string; label: string };

/** A row of a menu that the system draws where it can. */
export type NativeMenuItem =
  | {
      type: "item";
      id: string;
      label: string;
      /** In symbols, as in "⇧⌘F". */
      shortcut?: string;
      enabled?: boolean;
      checked?: boolean;
      /** The system's own menus have no look for it. */
      destructive?: boolean;
    }
  | { type: "separator" }
  | {
      type: "submenu";
      id: string;
      label: string;
      sublabel?: string;
      enabled?: boolean;
      checked?: boolean;
      items: readonly NativeMenuItem[];
    };

/** What the shell builds a menu of the system from. */
export interface NativeMenuItemSpec {
  type: "item" | "separator" | "submenu";
  id?: string;
  label?: string;
  sublabel?: string;
  enabled?: boolean;
  accelerator?: string;
  checked?: boolean;
  items?: NativeMenuItemSpec[];
}
