import { type DriveNodeBehavior, driveNodeBehaviors } from "../kinds/node-behaviors.ts";
import { classifyDriveNode, type DriveNodeCategory } from "../kinds/node-category.ts";
import type { DriveFlatRow } from "./drive-row.ts";

/** What the row allows. "Load more…" is no node and is not to be asked. */
export function rowBehavior(row: DriveFlatRow): DriveNodeBehavior {
  return driveNodeBehaviors[rowCategory(row)];
}

export function rowCategory({ node, flags }: DriveFlatRow): DriveNodeCategory {
  const { item, type } = node;
  return classifyDriveNode({
    type,
    componentTypes: item.componentTypes,
    containerType: item.containerType,
    isFsEntry: flags.isFsEntry,
    isFsDir: flags.isFolder,
    isTrashed: Boolean(item.deletedAt),
    isPublished: flags.isPublishedApp,
    isManaged: item.isManaged,
    isGitBacked: flags.isGitBacked,
    hasGitError: flags.isGitBacked && Boolean(item.syncError),
  });
}

/** Such as the draft of an app, which is no file but goes with the app. */
export function hangsOnItem({ flags, node }: DriveFlatRow): boolean {
  return !flags.isFsEntry && Boolean(node.item.parentDriveItemId);
}
