import { type DriveNodeBehavior, driveNodeBehavior } from "../kinds/node-behaviors.ts";
import type { DriveFlatRow } from "./drive-row.ts";

/** What the row allows. "Load more…" is no node and is not to be asked. */
export function rowBehavior({ node, flags }: DriveFlatRow): DriveNodeBehavior {
  const { item, type } = node;
  return driveNodeBehavior({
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
