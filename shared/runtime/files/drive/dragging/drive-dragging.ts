import { action, computed, observable, observableRef } from "mobx";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import type { RowTree } from "../tree/row-tree.ts";
import {
  canReceiveFiles,
  canReceiveRow,
  type DropTarget,
  folderAbove,
  isFolderOfItems,
  receiverOf,
} from "./drop-target.ts";
import { SpringLoading } from "./spring-loading.ts";

/** Which neighbours of a row are marked with it. */
interface DropMark {
  prev: boolean;
  next: boolean;
}

const noKeys: ReadonlySet<string> = new Set();

/** What is dragged over the tree, and where it would land. Files of other programs are no rows of it. */
export class DriveDragging {
  /** The row that the pointer holds. */
  @observableRef accessor grabbed: DriveFlatRow | null = null;
  @observableRef accessor target: DropTarget | null = null;
  @observable accessor isOverEmptyArea = false;
  @observableRef accessor draggedKeys = noKeys;
  private readonly springs: SpringLoading;

  constructor(private readonly tree: RowTree) {
    this.springs = new SpringLoading(tree);
  }

  /** Takes along what is selected with the row. Answers false when it has to stay. */
  @action begin(row: DriveFlatRow, selection = this.tree.selection): boolean {
    if (row.flags.isFsEntry && !this.tree.warning.guard(row.key)) return false;
    this.grabbed = row;
    this.draggedKeys = new Set(selection.isSelected(row.key) ? selection.selectedIds : [row.key]);
    return true;
  }

  isDragged(key: string): boolean {
    return this.draggedKeys.has(key);
  }

  /**
   * The pointer is over this row, or beside them all, where `base` takes the drop. Answers whether one would
   * do anything.
   */
  @action hover(row: DriveFlatRow | null, base: DropTarget = this.tree.base): boolean {
    this.target = this.targetAt(row, base);
    this.isOverEmptyArea = row === null && this.target !== null;
    this.springs.rest(this.target);
    return this.target !== null;
  }

  /** The trash, or the way out of it; null while nothing is dragged that could go there. */
  @computed get trashZone(): "trash" | "root" | null {
    const { grabbed, tree } = this;
    const zone = grabbed?.node.item.deletedAt ? "root" : "trash";
    return grabbed && canReceiveRow(tree, grabbed, zone) ? zone : null;
  }

  /** The pointer is over what stands for that. */
  @action hoverTrashZone() {
    this.target = this.trashZone;
    this.isOverEmptyArea = false;
    this.springs.rest(null);
  }

  @action leave() {
    // Nobody tells when files of other programs are let go elsewhere.
    if (!this.grabbed) return this.end();
    this.target = null;
    this.isOverEmptyArea = false;
    this.springs.rest(null);
  }

  /** Closes the folders that it has opened, but for the way to where it has ended. */
  @action end() {
    this.springs.end(this.target);
    this.grabbed = null;
    this.draggedKeys = noKeys;
    this.target = null;
    this.isOverEmptyArea = false;
  }

  get draggedRows(): DriveFlatRow[] {
    const { allRows, trash } = this.tree;
    const rows = this.grabbed?.node.item.deletedAt ? trash.rows : allRows;
    return rows.filter(({ key }) => this.isDragged(key));
  }

  /** The rows that show where a drop would land: a folder and its files. */
  @computed get marks(): ReadonlyMap<string, DropMark> {
    const { target } = this;
    const marks = new Map<string, DropMark>();
    if (!target || typeof target === "string") return marks;
    const rows = this.tree.allRows;
    const isMarked = (row: DriveFlatRow | undefined) =>
      row?.key === target.key || (row?.parentKey === target.key && !row.flags.isFolder);
    let index = rows.findIndex(({ key }) => key === target.key);
    for (let row = rows[index]; row; row = rows[++index]) {
      if (row.depth <= target.depth && row.key !== target.key) break;
      if (!isMarked(row)) continue;
      marks.set(row.key, { prev: isMarked(rows[index - 1]), next: isMarked(rows[index + 1]) });
    }
    return marks;
  }

  private targetAt(row: DriveFlatRow | null, base: DropTarget): DropTarget | null {
    const { grabbed, tree } = this;
    // Whoever lets go at once has only meant to click.
    if (row && this.isDragged(row.key)) return null;
    // A pin is dragged to sort it. It shows in no folder, so nobody would see that it lies in another one since.
    if (grabbed && !grabbed.node.item.deletedAt && tree.isPinned(grabbed.key)) return null;
    const receiver = row ? receiverOf(tree, row) : base;
    // Who drops a file on such a folder is told that it takes none.
    if ((!grabbed || grabbed.flags.isFsEntry) && isFolderOfItems(receiver)) return receiver;
    if (!grabbed) return canReceiveFiles(receiver) ? receiver : null;
    if (!canReceiveRow(tree, grabbed, receiver)) return null;
    const home = folderAbove(tree, grabbed);
    if (typeof receiver === "string" || home === "root") return receiver;
    if (receiver.key !== home.key) return receiver;
    // It lies there already. Only the row of its folder leads one up: a slip onto a neighbour is no move.
    if (row?.key !== home.key) return null;
    const above = folderAbove(tree, receiver);
    return above !== "root" && above !== home && canReceiveRow(tree, grabbed, above) ? above : null;
  }
}
