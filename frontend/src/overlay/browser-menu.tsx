/*
 * Renders a menu from a list of plain entries. BrowserMenu wraps the rows in one styled List,
 * BrowserMenuList works out which leading columns they share, and BrowserMenuRow picks a component
 * by entry.type. A submenu row renders BrowserMenu again for its own items, so menus can nest to
 * any depth. A chosen item sends "select" and then dismisses the menu, while a controls row sends
 * "invoke" and leaves it open.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { type KeyboardEvent, useDeferredValue } from "react";
import styled from "styled-components";
import type { MenuControls, MenuEntry, MenuItem, MenuSubmenu } from "#shared/types/menu.ts";
import { LetterTile } from "../components/avatar/letter-tile.tsx";
import { ChipIcon } from "../components/icon/chip-icon.tsx";
import {
  GlassMenuItem,
  GlassMenuLabel,
  GlassMenuPortal,
  GlassMenuSeparator,
  GlassMenuSub,
  GlassMenuSubContent,
  GlassMenuSubTrigger,
} from "../components/menu/glass-menu.tsx";
import { smoothCorners } from "../components/tokens/corners.ts";
import { twoLines } from "../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";
import type { PanelContentProps } from "./panel-content.ts";

interface BrowserMenuProps extends PanelContentProps {
  items: readonly MenuEntry[];
  /**
   * Not handed down to submenus: those opened from a "picker" are drawn with the default look.
   */
  appearance?: "default" | "picker";
}

/** Styles all rows at once: a row has no style of its own, so that long menus open fast. */
const List = styled.div`
  [data-cell] {
    display: flex;
    flex: none;
    align-items: center;
    justify-content: center;
    width: 14px;
    height: 14px;
  }

  /* Long enough for an address, also in a narrow window. */
  [data-text] {
    flex: 1;
    min-width: 0;
    overflow-wrap: anywhere;
    ${twoLines}
    -webkit-line-clamp: 4;
  }

  [data-hint] {
    flex: none;
    margin-left: ${spacing.lg}px;
    color: var(--text-muted);
  }

  &[data-appearance="picker"] {
    max-height: var(--radix-dropdown-menu-content-available-height);
    padding: ${spacing.field}px;
    overflow: hidden auto;
    border: 1px solid var(--border);
    background: var(--bg-elevated);
    box-shadow: 0 10px 40px var(--scrim);
    ${smoothCorners("18px")}
  }

  &[data-appearance="picker"] [data-menu-separator] {
    background: var(--accent-soft);
  }
`;

/** Draws a list of entries; what they do, their opener knows. */
export function BrowserMenu({ items, appearance = "default", ...callbacks }: BrowserMenuProps) {
  // The attribute on this one element switches the look of all rows below it through the selectors
  // in List.
  return (
    <List data-appearance={appearance}>
      <BrowserMenuList items={items} {...callbacks} />
    </List>
  );
}

/**
 * Longer lists are drawn in two steps, the first of which has this many rows.
 */
const rowsAtOnce = 40;

/** Which cells stand before the labels of a list, so that its labels are in line. */
interface Columns {
  /**
   * True as soon as one item or submenu of the list has an icon.
   */
  hasIcons: boolean;
  /**
   * True as soon as one row has a boolean checked, even false. A list of unticked options
   * therefore already reserves the space, and labels do not move when one is ticked.
   */
  hasChecks: boolean;
}

function BrowserMenuList({ items, ...callbacks }: BrowserMenuProps) {
  // Only these two types are asked for icons and ticks. A controls row follows the columns but
  // never causes one.
  const rows = items.filter((entry) => entry.type === "item" || entry.type === "submenu");
  // Taken from the whole list and not from the rows drawn so far. Otherwise an icon in row 41
  // would shift the first 40 labels when the rest arrives.
  const columns = {
    hasIcons: rows.some(({ icon }) => icon),
    hasChecks: rows.some(({ checked }) => typeof checked === "boolean"),
  };
  // A folder may hold thousands of bookmarks, which come while the menu can be used.
  const lateItems = useDeferredValue(items, items.slice(0, rowsAtOnce));
  // With 1000 items the first render draws 40 rows, and a deferred render that input can interrupt
  // draws all 1000. Lists of up to 40 use items directly, so their changes show at once.
  return (items.length > rowsAtOnce ? lateItems : items).map((entry) => (
    <BrowserMenuRow key={entry.id} entry={entry} columns={columns} {...callbacks} />
  ));
}

interface RowProps extends PanelContentProps {
  entry: MenuEntry;
  columns: Columns;
}

/**
 * Separators, labels and identities get no callbacks, as they cannot be chosen. The other three
 * types pass them on together with the columns.
 */
function BrowserMenuRow({ entry, columns, ...callbacks }: RowProps) {
  switch (entry.type) {
    case "separator":
      return <GlassMenuSeparator />;
    case "label":
      return <GlassMenuLabel>{entry.label}</GlassMenuLabel>;
    case "identity":
      return (
        <Identity>
          <LetterTile size={28} {...entry.avatar} />
          <div>
            {entry.label}
            {entry.description && <small>{entry.description}</small>}
          </div>
        </Identity>
      );
    case "controls":
      return <ControlsRow controls={entry} columns={columns} {...callbacks} />;
    case "submenu":
      return <SubmenuRow submenu={entry} columns={columns} {...callbacks} />;
    case "item":
      return <ItemRow item={entry} columns={columns} {...callbacks} />;
  }
}

function ItemRow({
  item,
  columns,
  onAction,
  onDismiss,
}: PanelContentProps & { item: MenuItem; columns: Columns }) {
  return (
    <GlassMenuItem
      disabled={item.disabled}
      danger={item.destructive}
      onSelect={(event) => {
        // A Radix menu closes itself after a selection unless the event is prevented. Closing is
        // left to onDismiss, which runs after the action has been sent.
        event.preventDefault();
        onAction({ type: "select", itemId: item.id });
        onDismiss();
      }}
    >
      <LeadingCells row={item} columns={columns} />
      <span data-text="">{item.label}</span>
      {item.shortcut && <span data-hint="">{item.shortcut}</span>}
    </GlassMenuItem>
  );
}

/**
 * The trigger sends no action of its own; the entries inside report through the same callbacks as
 * the top level, so item ids must tell entries apart across levels.
 */
function SubmenuRow({
  submenu,
  columns,
  ...callbacks
}: PanelContentProps & { submenu: MenuSubmenu; columns: Columns }) {
  return (
    <GlassMenuSub>
      <GlassMenuSubTrigger disabled={submenu.disabled}>
        <LeadingCells row={submenu} columns={columns} />
        <span data-text="">{submenu.label}</span>
        {submenu.sublabel && <span data-hint="">{submenu.sublabel}</span>}
        <span data-hint="" aria-hidden>
          ›
        </span>
      </GlassMenuSubTrigger>
      <GlassMenuPortal>
        <GlassMenuSubContent sideOffset={6} alignOffset={-4} collisionPadding={8} loop>
          <BrowserMenu items={submenu.items} {...callbacks} />
        </GlassMenuSubContent>
      </GlassMenuPortal>
    </GlassMenuSub>
  );
}

interface LeadingCellsProps {
  row: Pick<MenuItem, "checked" | "icon">;
  columns: Columns;
}

/**
 * A cell is drawn whenever the list has that column, also if this row has nothing to put in it.
 * The empty 14px keep its label in line with the others.
 */
function LeadingCells({ row, columns }: LeadingCellsProps) {
  return (
    <>
      {columns.hasChecks && (
        <span data-cell="">{row.checked && <CheckIcon size={12} weight="bold" />}</span>
      )}
      {columns.hasIcons && <span data-cell="">{row.icon && <EntryIcon icon={row.icon} />}</span>}
    </>
  );
}

function EntryIcon({ icon }: { icon: string }) {
  // An icon is an image address if it starts with a scheme or contains a slash, and otherwise the
  // name of a ChipIcon. "data:image/png" and "icons/a.png" are addresses, "folder" is a name. Icon
  // names must therefore have no slash and no colon after their first word.
  const isAddress = /^[a-z][a-z\d+.-]*:|\//i.test(icon);
  return isAddress ? (
    <img src={icon} alt="" width={14} height={14} loading="lazy" />
  ) : (
    <ChipIcon name={icon} />
  );
}

const Identity = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.field}px ${spacing.md}px;
  font-size: ${fontSizes.small}px;
  overflow-wrap: anywhere;

  > div {
    min-width: 0;
  }

  small {
    display: block;
    color: var(--text-muted);
    font-size: 11px;
  }
`;

const StepButton = styled.button`
  min-width: 22px;
  height: 20px;
  border: 0;
  background: var(--fill-subtle);
  color: inherit;
  ${smoothCorners("var(--radius-sm)")}

  &:hover {
    background: var(--fill-hover);
  }
`;

/**
 * Both characters of a key are listed, as "-" and "_" share one on many keyboards, like "=" and
 * "+" below. Stepping then works with or without Shift.
 */
const leadingKeys = new Set(["ArrowLeft", "-", "_"]);
const trailingKeys = new Set(["ArrowRight", "+", "="]);

/** Changes a value as often as wanted: it never closes the menu. */
function ControlsRow({
  controls,
  columns,
  onAction,
}: PanelContentProps & { controls: MenuControls; columns: Columns }) {
  const { label, valueLabel, leadingAction, trailingAction } = controls;
  const invoke = (itemId: string) => onAction({ type: "invoke", itemId });

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys from neither set return untouched, so that the up and down arrows still move through
    // the menu. Past that check, a key that is not leading must be trailing.
    const isLeading = leadingKeys.has(event.key);
    if (!isLeading && !trailingKeys.has(event.key)) return;
    event.preventDefault();
    // The menu would look for an entry that begins with the character.
    event.stopPropagation();
    invoke(isLeading ? leadingAction.id : trailingAction.id);
  };

  // The row is the one stop for the keyboard, which is why its step buttons are out of the tab
  // order. Preventing onSelect keeps the menu open when the row is clicked or Enter is pressed.
  return (
    <GlassMenuItem onSelect={(event) => event.preventDefault()} onKeyDown={onKeyDown}>
      <LeadingCells row={{}} columns={columns} />
      <span data-text="">{label}</span>
      <StepButton type="button" tabIndex={-1} onClick={() => invoke(leadingAction.id)}>
        {leadingAction.label}
      </StepButton>
      <span>{valueLabel}</span>
      <StepButton type="button" tabIndex={-1} onClick={() => invoke(trailingAction.id)}>
        {trailingAction.label}
      </StepButton>
    </GlassMenuItem>
  );
}
