/*
 * Draws a button in an app's row that opens the menu the list gives for that row. Nothing is drawn
 * for other kinds of items, for an app that is deleted or has a sync error, or when the menu would
 * be empty. Opening and closing are both reported to runtime.frame.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { observer } from "mobx-react-lite";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { DropdownMenuTrigger } from "../components/menu/native-menu-triggers.tsx";
import { RowMenuButton } from "../components/row-actions/row-action-button.tsx";
import { runtime } from "../runtime.ts";
import type { DriveList } from "./drive-list.ts";

interface AppOptionsButtonProps {
  row: DriveFlatRow;
  list: DriveList;
}

/** Opens the menu of an app's row, which is else behind a right click. */
export const AppOptionsButton = observer(function AppOptionsButton(props: AppOptionsButtonProps) {
  const { row, list } = props;
  const { item } = row.node;
  if (item.type !== "app" || item.deletedAt || item.syncError) return null;
  // Asked for this row alone, so other selected rows have no part in the menu.
  const menu = list.menuOf(row);
  if (!menu || menu.items.length === 0) return null;
  const onOpenChange = (isOpen: boolean) => {
    runtime.frame.setDriveMenuOpen(isOpen);
    if (isOpen) list.selection.select(row.key);
  };
  // The click is stopped at the trigger, since the row's own handler would otherwise open the app.
  return (
    <DropdownMenuTrigger
      items={menu.items}
      align="end"
      width={220}
      onSelect={menu.select}
      onOpenChange={onOpenChange}
      onClick={(event) => event.stopPropagation()}
    >
      <RowMenuButton aria-label={t`App options`}>
        <DotsThreeIcon size={16} weight="bold" />
      </RowMenuButton>
    </DropdownMenuTrigger>
  );
});
