import type { DropFolder } from "../dragging/drop-target.ts";
import type { DriveTree } from "./drive-tree.ts";
import type { OpenRows } from "./open-rows.ts";

/**
 * What rows are opened, changed and dragged in: the tree of the drive, or that of one folder. Each has its own
 * selection, open rows and field for a name, so that nothing begun in one shows in the other.
 */
export interface RowTree
  extends Pick<
    DriveTree,
    | "allRows"
    | "changes"
    | "commands"
    | "dropQuestion"
    | "hasRow"
    | "isExpanded"
    | "isPinned"
    | "itemChanges"
    | "items"
    | "keys"
    | "listings"
    | "loader"
    | "mounts"
    | "nameField"
    | "obstacleTo"
    | "rows"
    | "selection"
    | "showHiddenFiles"
    | "showInfo"
    | "showsFiles"
    | "toggleExpanded"
    | "toggleHiddenFiles"
    | "trash"
    | "uploads"
    | "warning"
  > {
  readonly expansion: OpenRows;
  /** Takes what is dropped beside the rows. */
  readonly base: DropFolder;
}
