/*
 * Draws one row of the drive's tree and passes clicks and context menus on to the DriveList. What
 * the row is comes from its own data; what the rows share, such as the selection, the name field,
 * uploads and dragging, is read through the list. While its name is being typed, the row shows an
 * input in place of the label, and drops its tooltip and buttons.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useState } from "react";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { DriveTypeIcon } from "../components/icon/drive-type-icon.tsx";
import { OverlayTooltip } from "../components/tooltip/overlay-tooltip.tsx";
import {
  TreeFoldIcon,
  TreeRowIcon,
  TreeRowLabel,
  TreeRowLabelText,
  TreeRowSecondaryText,
  TreeSubRow,
} from "../components/tree/tree-row.tsx";
import { TreeRowContainer } from "../components/tree/tree-row-container.tsx";
import { AppOptionsButton } from "./app-options-button.tsx";
import { dragProps } from "./dragging/drag-props.ts";
import { canExpand, type DriveList } from "./drive-list.ts";
import { GuideLines } from "./guide-lines.tsx";
import { NameInput } from "./name-input.tsx";
import { PinButton } from "./pin-button.tsx";
import { rowIcon } from "./row-icon.ts";
import { selectionOf } from "./row-selection.ts";
import { RowStatus } from "./row-status.tsx";
import { filesStateText, rowLabel, rowTooltip } from "./row-texts.ts";
import { TrashStatus } from "./trash/trash-status.tsx";

export interface DriveRowProps {
  row: DriveFlatRow;
  list: DriveList;
}

/** A row of the drive's tree: an item, or a file or folder in one. */
export const DriveRow = observer(function DriveRow({ row, list }: DriveRowProps) {
  const { isExpanded, isHidden, node, subtitle } = row;
  // Goes to true once and never back, so the buttons are not unmounted when the pointer leaves the
  // row, for example towards an open menu.
  const [wasPointedAt, setWasPointedAt] = useState(false);
  const selection = selectionOf(row, list);
  const dragging = dragProps(row, list);
  const { nameField } = list.drive;
  // Compared inside narrowed, so that when the field moves to another row, rows whose answer stays
  // the same need not be drawn again.
  const isNamed = narrowed(() => nameField?.entry?.rowKey === row.key);
  // A list may come without uploads or leavingIds; its rows then count as neither uploading nor
  // leaving.
  const isUploading = narrowed(() => list.drive.uploads?.isUploadingTo(row) ?? false);
  const isLeaving = narrowed(() => list.drive.leavingIds?.has(row.key) ?? false);
  const { item } = node;
  const name = rowLabel(row);
  const isExpandable = canExpand(row);
  const icon = rowIcon(row);
  const toggle = (event: MouseEvent) => {
    // Otherwise the click would reach the row, which would select and open it as well.
    event.stopPropagation();
    // A double click arrives with detail 1 and then 2; ignoring the second keeps the folder from
    // folding back.
    if (event.detail < 2) list.toggle(row);
  };
  // For unavailable files their state takes the place of the subtitle, which returns if there is
  // no such text.
  const secondary = (node.fsStatus === "unavailable" && filesStateText(node)) || subtitle;
  // False unless cloning, and then filtered out of the label: a row "docs" without secondary text
  // is read as "docs Cloning" during a clone.
  const state = node.fsStatus === "cloning" && t`Cloning`;
  const tooltip = isUploading ? t`Uploading…` : rowTooltip(row);
  // The handlers below stand after the spread props, so they win over any of the same name. Levels
  // count from one, so depth 0 becomes level 1. A folder that is uploaded to gets the tooltip, but
  // only a file is drawn as uploading itself.
  return (
    <OverlayTooltip text={tooltip} side="right" delayMs={400} disabled={isNamed}>
      <TreeRowContainer
        role="treeitem"
        // The buttons that come under the pointer are no part of its name.
        aria-label={isNamed ? undefined : [name, secondary, state].filter(Boolean).join(" ")}
        aria-level={row.depth + 1}
        aria-expanded={isExpandable ? isExpanded : undefined}
        {...selection}
        {...dragging}
        hidden={isHidden}
        isUploading={isLeaving || (isUploading && node.type === "file")}
        onPointerEnter={() => setWasPointedAt(true)}
        onClick={(event) => list.click(row, event)}
        onContextMenu={(event) => {
          // Keeps the browser's own menu away, even where showMenu opens none, as while a name
          // field is in sight.
          event.preventDefault();
          list.showMenu(row, { x: event.clientX, y: event.clientY });
        }}
      >
        <TreeSubRow>
          <GuideLines row={row} />
          <TreeRowIcon onClick={isExpandable ? toggle : undefined}>
            {isExpandable ? (
              <TreeFoldIcon isExpanded={isExpanded}>
                <DriveTypeIcon icon={icon} size={16} />
              </TreeFoldIcon>
            ) : (
              <DriveTypeIcon icon={icon} size={16} />
            )}
          </TreeRowIcon>
          <TreeRowLabel>
            {isNamed && nameField ? (
              <NameInput field={nameField} list={list} />
            ) : (
              <TreeRowLabelText>{name}</TreeRowLabelText>
            )}
            {secondary && <TreeRowSecondaryText>{secondary}</TreeRowSecondaryText>}
          </TreeRowLabel>
          {item.deletedAt ? (
            <TrashStatus deletedAt={item.deletedAt} isLeaving={isLeaving} />
          ) : (
            <RowStatus row={row} isUploading={isUploading} />
          )}
          {/* Only the pointer shows them, and thousands of rows pass by without one. */}
          {wasPointedAt && !isNamed && (
            <>
              <PinButton row={row} />
              <AppOptionsButton row={row} list={list} />
            </>
          )}
        </TreeSubRow>
      </TreeRowContainer>
    </OverlayTooltip>
  );
});
