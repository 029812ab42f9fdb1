import { computed } from "mobx";
import type { DriveItem } from "../drive-items.ts";
import { DriveSelection } from "../selection/drive-selection.ts";
import type { DriveFlatRow } from "./drive-row.ts";
import type { DriveTree } from "./drive-tree.ts";
import { ItemLevel } from "./item-level.ts";

/** A folder that stands above the tree, with all that lies in it. It has no rows when it is gone. */
export class PinnedFolder {
  readonly selection = new DriveSelection(() => this.keys);
  private readonly top: FolderLevel;

  constructor(
    readonly tree: DriveTree,
    readonly itemId: string,
  ) {
    this.top = new FolderLevel(tree, itemId);
  }

  @computed get rows(): readonly DriveFlatRow[] {
    return this.top.rows;
  }

  @computed get keys(): readonly string[] {
    return this.rows.map(({ key }) => key);
  }
}

class FolderLevel extends ItemLevel {
  constructor(
    tree: DriveTree,
    private readonly itemId: string,
  ) {
    super(tree);
  }

  protected override get items(): readonly DriveItem[] {
    return this.tree.items.items.filter(({ id }) => id === this.itemId);
  }
}
