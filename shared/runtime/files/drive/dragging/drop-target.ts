import type { DropEndpoint } from "../kinds/drop-constraints.ts";
import {
  canDropAcrossContainers,
  canDropDriveNode,
  dropTargetCategory,
} from "../kinds/drop-rules.ts";
import { LOAD_MORE_KEY_PREFIX, newEntryKey, parseFsNodeKey } from "../node-keys.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { hangsOnItem, rowBehavior, rowCategory } from "../tree/row-behavior.ts";
import type { RowTree } from "../tree/row-tree.ts";

/** A row that takes what is dropped on it, or the top of the drive. */
export type DropFolder = DriveFlatRow | "root";
export type DropTarget = DropFolder | "trash";

/** Where a drop on the row leads: what takes none passes it on to the folder that it lies in. */
export function receiverOf(tree: RowTree, row: DriveFlatRow): DropTarget {
  if (row.node.item.deletedAt) return "trash";
  const isNode = !row.key.startsWith(LOAD_MORE_KEY_PREFIX) && row.key !== newEntryKey;
  return isNode && dropTargetCategory(rowCategory(row)) ? row : folderAbove(tree, row);
}

export function folderAbove({ allRows, base }: RowTree, { parentKey }: DriveFlatRow): DropFolder {
  return (parentKey && allRows.find(({ key }) => key === parentKey)) || base;
}

export function canReceiveRow(tree: RowTree, dragged: DriveFlatRow, target: DropTarget): boolean {
  if (hangsOnItem(dragged)) return false;
  const source = endpointOf(dragged);
  const isFile = dragged.flags.isFsEntry;
  if (target === "trash" && isFile) return true;
  if (typeof target === "string") return canDropDriveNode(source, { ...source, zone: target });
  // An item would lie among the files without showing there.
  if (!isFile && tree.showsFiles(target.node.item)) return false;
  const end = endpointOf(target);
  return canDropAcrossContainers(source, end) || canDropDriveNode(source, end);
}

/** Files of other programs that are dropped beside the rows go into "Files". */
export function canReceiveFiles(target: DropTarget): boolean {
  if (typeof target === "string") return target === "root";
  return rowBehavior(target).canAcceptNativeFiles;
}

/** A folder of the drive itself, which can't have files but looks as if it could. */
export function isFolderOfItems(target: DropTarget): boolean {
  return typeof target !== "string" && rowCategory(target) === "drive:folder";
}

function endpointOf(row: DriveFlatRow): DropEndpoint {
  const { containerId = row.node.item.id } = parseFsNodeKey(row.key) ?? {};
  return { category: rowCategory(row), containerId, path: row.node.fullPath };
}
