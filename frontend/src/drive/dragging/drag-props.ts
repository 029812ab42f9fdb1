import { compareStructural } from "mobx";
import type { DragEvent } from "react";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import { rowBehavior } from "#shared/runtime/files/drive/tree/row-behavior.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import {
  DRIVE_ITEM_DRAG_TYPE,
  getDragDropManager,
  trashedItemDragType,
} from "../../components/drag/drag-drop-manager.ts";
import { hasFileDrag } from "../../components/drag/file-drag.ts";
import type { DriveList } from "../drive-list.ts";

/** Has a row be dragged, and shows what a drag means for it. Only the rows that this changes are drawn again. */
export function dragProps(row: DriveFlatRow, list: DriveList) {
  const { dragging } = list.drive;
  if (!dragging) return {};
  const { key } = row;
  const mark = narrowed(() => dragging.marks.get(key), compareStructural);
  const isDragging = narrowed(() => dragging.isDragged(key));
  // Whoever moves the pointer over a name that is typed selects its text.
  const isNamed = narrowed(() => list.drive.nameField?.entry?.rowKey === key);
  const source =
    rowBehavior(row).canDrag &&
    !isNamed &&
    getDragDropManager().sourceProps(
      {
        type: row.node.item.deletedAt ? trashedItemDragType : DRIVE_ITEM_DRAG_TYPE,
        keys: () => [...dragging.draggedKeys],
      },
      {
        onBegin: () => dragging.begin(row, list.selection),
        onEnd: () => {
          // A drop has ended it already. Whoever gives it up by Escape is still over a row.
          dragging.leave();
          dragging.end();
        },
      },
    );
  return {
    ...source,
    ...dropProps(row, list),
    isDragging,
    isOver: mark !== undefined && !isDragging,
    prevOver: mark?.prev,
    nextOver: mark?.next,
  };
}

/** Takes what is dropped on a row, or beside all rows. */
export function dropProps(row: DriveFlatRow | null, list: DriveList) {
  const { dragging } = list.drive;
  if (!dragging) return {};
  const isConcerned = ({ dataTransfer }: DragEvent) =>
    dragging.grabbed ? getDragDropManager().itemOf(dataTransfer) : hasFileDrag(dataTransfer);
  return {
    onDragOver: (event: DragEvent) => {
      if (!isConcerned(event)) return;
      // Also where nothing can be dropped: the browser would open a file in place of the page.
      event.preventDefault();
      event.stopPropagation();
      const isTaken = dragging.hover(row, list.drive.base);
      // What can't be done with files is told after the drop.
      if (!dragging.grabbed) event.dataTransfer.dropEffect = "copy";
      else event.dataTransfer.dropEffect = isTaken ? "move" : "none";
    },
    onDrop: (event: DragEvent) => {
      if (!isConcerned(event)) return;
      event.preventDefault();
      event.stopPropagation();
      list.drop(event.dataTransfer);
    },
  };
}
