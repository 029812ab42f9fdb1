import type { DragEvent } from "react";

export const DRIVE_ITEM_DRAG_TYPE = "drive-item";

/** Something of this page that is dragged. */
export interface DragItem {
  type: typeof DRIVE_ITEM_DRAG_TYPE;
  /** The key of the drive's row. */
  key: string;
}

/** Tells the drags of this page from all others, also from those of another window of the program. */
const ownDragType = `application/x-tovane-drag-${Math.random().toString(36).slice(2)}`;

/** Knows what is being dragged in the page; the browser tells that only at the drop. */
class DragDropManager {
  private item: DragItem | null = null;

  /** Makes an element the source of an item. */
  sourceProps(item: DragItem) {
    return {
      draggable: true,
      onDragStart: ({ dataTransfer }: DragEvent) => {
        dataTransfer.setData(ownDragType, item.type);
        this.item = item;
      },
    };
  }

  /** Null for a drag from elsewhere. */
  itemOf({ types }: Pick<DataTransfer, "types">): DragItem | null {
    return types.includes(ownDragType) ? this.item : null;
  }
}

const manager = new DragDropManager();

export function getDragDropManager(): DragDropManager {
  return manager;
}
