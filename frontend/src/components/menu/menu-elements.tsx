import { Children, Fragment, isValidElement, type ReactNode } from "react";
import type { MenuControls, MenuEntry, MenuIdentity, NativeMenuItem } from "#shared/types/menu.ts";
import { toDrawnShortcut } from "./native-menu.ts";

// Menus are declared with these elements. They draw nothing: `menuEntriesFromChildren` reads them,
// and recognises each by its kind, not by its identity, which a development server replaces.

interface RowProps {
  icon?: string;
  /** Wins over `icon`. */
  iconUrl?: string;
  disabled?: boolean;
  checked?: boolean;
}

interface ItemProps extends RowProps {
  /** Its text is the label. */
  children: ReactNode;
  shortcut?: string;
  danger?: boolean;
  onSelect?(): void;
}

export function BrowserMenuItem(_props: ItemProps) {
  return null;
}
BrowserMenuItem.menuKind = "item";

interface SubmenuProps extends RowProps {
  label: string;
  sublabel?: string;
  children: ReactNode;
}

export function BrowserMenuSubmenu(_props: SubmenuProps) {
  return null;
}
BrowserMenuSubmenu.menuKind = "submenu";

export function BrowserMenuSeparator() {
  return null;
}
BrowserMenuSeparator.menuKind = "separator";

export function BrowserMenuLabel(_props: { children: ReactNode }) {
  return null;
}
BrowserMenuLabel.menuKind = "label";

export function BrowserMenuControls(_props: Omit<MenuControls, "type" | "id">) {
  return null;
}
BrowserMenuControls.menuKind = "controls";

export function BrowserMenuIdentity(_props: Omit<MenuIdentity, "type" | "id">) {
  return null;
}
BrowserMenuIdentity.menuKind = "identity";

/**
 * Reads the entries that elements declare. An entry's id is its place among the children, so that a
 * menu which only changes its texts keeps its ids.
 */
export function menuEntriesFromChildren(children: ReactNode, prefix = "i"): MenuEntry[] {
  const entries: MenuEntry[] = [];
  let count = 0;
  Children.forEach(children, (child) => {
    if (!isValidElement(child)) return;
    const id = `${prefix}-${count++}`;
    if (child.type === Fragment) {
      const { children: inner } = child.props as { children?: ReactNode };
      entries.push(...menuEntriesFromChildren(inner, id));
      return;
    }
    const entry = entryOf((child.type as { menuKind?: string }).menuKind, child.props, id);
    if (entry) entries.push(entry);
  });
  return entries;
}

function entryOf(kind: string | undefined, props: unknown, id: string): MenuEntry | null {
  switch (kind) {
    case "item": {
      const { children, icon, iconUrl, danger, ...item } = props as ItemProps;
      const label = textOf(children);
      return { ...item, type: "item", id, label, icon: iconUrl ?? icon, destructive: danger };
    }
    case "submenu": {
      const { children, icon, iconUrl, ...submenu } = props as SubmenuProps;
      const items = menuEntriesFromChildren(children, id);
      return { ...submenu, type: "submenu", id, icon: iconUrl ?? icon, items };
    }
    case "separator":
      return { type: "separator", id };
    case "label":
      return { type: "label", id, label: textOf((props as { children: ReactNode }).children) };
    case "controls":
      return { ...(props as MenuControls), type: "controls", id };
    case "identity":
      return { ...(props as MenuIdentity), type: "identity", id };
    default:
      return null;
  }
}

function textOf(children: ReactNode): string {
  if (Array.isArray(children)) return children.map(textOf).join("");
  return typeof children === "string" || typeof children === "number" ? String(children) : "";
}

/** Declares entries that a caller has as data; `onChoose` gets the id of what was chosen. */
export function menuElementsFromEntries(
  entries: readonly MenuEntry[],
  onChoose: (id: string) => void,
): ReactNode[] {
  return entries.map((entry) => {
    switch (entry.type) {
      case "item": {
        const { type: _, id, label, destructive, ...item } = entry;
        return (
          <BrowserMenuItem key={id} {...item} danger={destructive} onSelect={() => onChoose(id)}>
            {label}
          </BrowserMenuItem>
        );
      }
      case "submenu": {
        const { type: _, id, items, ...submenu } = entry;
        return (
          <BrowserMenuSubmenu key={id} {...submenu}>
            {menuElementsFromEntries(items, onChoose)}
          </BrowserMenuSubmenu>
        );
      }
      case "separator":
        return <BrowserMenuSeparator key={entry.id} />;
      case "label":
        return <BrowserMenuLabel key={entry.id}>{entry.label}</BrowserMenuLabel>;
      case "controls": {
        const { type: _, id, leadingAction, trailingAction, ...controls } = entry;
        return (
          <BrowserMenuControls
            key={id}
            {...controls}
            leadingAction={{ ...leadingAction, onSelect: () => onChoose(leadingAction.id) }}
            trailingAction={{ ...trailingAction, onSelect: () => onChoose(trailingAction.id) }}
          />
        );
      }
      case "identity": {
        const { type: _, id, ...identity } = entry;
        return <BrowserMenuIdentity key={id} {...identity} />;
      }
      default:
        return null;
    }
  });
}

/** Declares the items of a native menu, for where there is none. */
export function nativeItemsToMenuElements(
  items: readonly NativeMenuItem[],
  onSelect: (id: string) => void,
): ReactNode[] {
  return items.map((item, index) => {
    // biome-ignore lint/suspicious/noArrayIndexKey: a separator is known by nothing but its place
    if (item.type === "separator") return <BrowserMenuSeparator key={`sep-${index}`} />;
    const { id, label, enabled, checked } = item;
    const disabled = enabled === false;
    if (item.type === "submenu") {
      const { sublabel, items: inner } = item;
      return (
        <BrowserMenuSubmenu key={id} {...{ label, sublabel, checked, disabled }}>
          {nativeItemsToMenuElements(inner, onSelect)}
        </BrowserMenuSubmenu>
      );
    }
    const shortcut = toDrawnShortcut(item.shortcut);
    const row = { shortcut, checked, disabled, danger: item.destructive };
    return (
      <BrowserMenuItem key={id} {...row} onSelect={() => onSelect(id)}>
        {label}
      </BrowserMenuItem>
    );
  });
}
