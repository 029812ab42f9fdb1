import type { DragEvent } from "react";

export const DRIVE_ITEM_DRAG_TYPE = "drive-item";
/** Of one that was deleted: only the drive takes it. */
export const trashedItemDragType = "trashed-drive-item";

/** Something of this page that is dragged. */
export interface DragItem {
  type: typeof DRIVE_ITEM_DRAG_TYPE | typeof trashedItemDragType;
  /** Of the drive's rows that are dragged together. */
  keys(): string[];
}

interface DragListener {
  /** Answers whether it may be dragged now. From then on the listener draws it. */
  onBegin(): boolean;
  /** Comes once for each drag, wherever that has ended. */
  onEnd(): void;
}

/** Tells the drags of this page from all others, also from those of another window of the program. */
const ownDragType = `application/x-tovane-drag-${Math.random().toString(36).slice(2)}`;

const nothingToSee = "data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==";

/** Knows what is being dragged in the page; the browser tells that only at the drop. */
class DragDropManager {
  private item: DragItem | null = null;
  private readonly emptyImage = new Image();

  constructor() {
    this.emptyImage.src = nothingToSee;
  }

  /** Makes an element the source of an item. */
  sourceProps(item: DragItem, listener: DragListener) {
    return {
      draggable: true,
      onDragStart: (event: DragEvent) => {
        if (!listener.onBegin()) return event.preventDefault();
        event.dataTransfer.setData(ownDragType, item.type);
        event.dataTransfer.setDragImage(this.emptyImage, 0, 0);
        this.item = item;
        this.awaitEnd(event.currentTarget, listener);
      },
    };
  }

  /** Null for a drag from elsewhere. */
  itemOf({ types }: Pick<DataTransfer, "types">): DragItem | null {
    return types.includes(ownDragType) ? this.item : null;
  }

  private awaitEnd(source: Element, { onEnd }: DragListener) {
    const aborter = new AbortController();
    const options = { capture: true, signal: aborter.signal };
    const end = () => {
      aborter.abort();
      this.item = null;
      onEnd();
    };
    window.addEventListener("dragend", end, options);
    // No end is told to an element that has left the page. While something is dragged, no pointer moves.
    window.addEventListener("pointermove", () => source.isConnected || end(), options);
  }
}

const manager = new DragDropManager();

export function getDragDropManager(): DragDropManager {
  return manager;
}
