/*
 * Draws the row at the end of a section that adds an item, either by a direct click or through a
 * menu of choices. The menu entries decide which: with none the bare row is returned, otherwise
 * the same row becomes the trigger of a dropdown.
 */
import { PlusIcon } from "@phosphor-icons/react/Plus";
import type { ReactNode } from "react";
import { DropdownMenuTrigger } from "../../menu/native-menu-triggers.tsx";
import { TreeRowIcon, TreeRowLabelText } from "../tree-row.tsx";
import { GuidedRow, TreeTooltip, treeMenuWidth } from "./tree-row.tsx";

export interface TreeCreateAction {
  label: string;
  icon?: ReactNode;
  tooltip?: string;
  disabled?: boolean;
  onSelect(): void;
  /** A click offers these in place of `onSelect`. */
  menuActions?: { label: string; onSelect(): void }[];
}

interface TreeCreateRowProps {
  action: TreeCreateAction;
  lineLevelsPrefix?: readonly boolean[];
}

/** The closing row of a section, which adds one more of its items. */
export function TreeCreateRow({ action, lineLevelsPrefix = [] }: TreeCreateRowProps) {
  const { label, icon = <PlusIcon size={12} />, tooltip, disabled, menuActions = [] } = action;
  const hasMenu = menuActions.length > 0;
  // With a menu, a disabled action leaves the row itself usable, so the menu can still open, and
  // disables its entries instead. The trailing `true` marks the row as the last of its siblings.
  const row = (
    <GuidedRow
      lineLevels={[...lineLevelsPrefix, true]}
      disabled={disabled && !hasMenu}
      onClick={hasMenu ? undefined : () => action.onSelect()}
    >
      <TreeRowIcon>{icon}</TreeRowIcon>
      <TreeTooltip text={tooltip}>
        <TreeRowLabelText>{label}</TreeRowLabelText>
      </TreeTooltip>
    </GuidedRow>
  );
  if (!hasMenu) return row;

  // The index serves as the id, so two entries with the same label stay distinct.
  const items = menuActions.map((entry, index) => ({
    type: "item" as const,
    id: String(index),
    label: entry.label,
    enabled: !disabled,
  }));
  // Checks `disabled` again, so that a selection does nothing even if the menu reports one.
  const onSelect = (id: string) => {
    if (!disabled) menuActions[Number(id)]?.onSelect();
  };
  return (
    <DropdownMenuTrigger items={items} width={treeMenuWidth} onSelect={onSelect}>
      {row}
    </DropdownMenuTrigger>
  );
}
