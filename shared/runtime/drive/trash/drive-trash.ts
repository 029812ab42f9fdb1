/*
 * Arranges the trashed rows of the drive as a tree. Each item is filed under the id of its keeper,
 * or under the empty id when it has none, and the levels ask for these groups to build the rows.
 * The groups are computed from the raw rows, so they follow any change there.
 */
import { action, computed, observable, observableRef } from "mobx";
import { grouped } from "../../../grouped.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { DriveItem } from "../drive-items.ts";
import type { DriveItemChanges } from "../items/drive-item-changes.ts";
import { normalizeFsPath, splitFsPath } from "../node-keys.ts";
import { DriveSelection } from "../selection/drive-selection.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { itemOf } from "../tree/item-index.ts";
import type { RowWarning } from "../tree/row-warning.ts";
import { keeperOf } from "./trash-keeper.ts";
import { TrashLevel } from "./trash-level.ts";

/** The deleted items of the open space as rows. Each stands below the one with which it comes back. */
export class DriveTrash {
  /** Whether it shows in place of the tree. */
  @observable accessor isOpen = false;
  /**
   * Only a new set is noticed here, so the one in place must not be changed.
   */
  @observableRef accessor expandedIds: ReadonlySet<string> = new Set();
  /**
   * Reads the keys when they are needed, so the selection follows the current rows.
   */
  readonly selection = new DriveSelection(() => this.rows.map(({ key }) => key));
  private readonly top = new TrashLevel(this);

  constructor(
    private readonly runtime: AppRuntime,
    private readonly changes: DriveItemChanges,
    readonly warning: RowWarning,
  ) {}

  @computed get rows(): readonly DriveFlatRow[] {
    return this.top.rows;
  }

  get leavingIds(): ReadonlySet<string> {
    return this.changes.leavingIds;
  }

  @action toggle() {
    this.isOpen = !this.isOpen;
  }

  @action toggleExpanded(itemId: string) {
    const expanded = new Set(this.expandedIds);
    // Deleting answers false when the id was not in the set, and then it is added.
    if (!expanded.delete(itemId)) expanded.add(itemId);
    this.expandedIds = expanded;
  }

  /** All its rows are there. */
  async loadMore() {}

  /** The empty id is the trash itself. */
  itemsIn(itemId: string): readonly DriveItem[] {
    return this.byKeeper.get(itemId) ?? [];
  }

  @computed private get byKeeper(): ReadonlyMap<string, DriveItem[]> {
    const items = this.runtime.drive.data.trashedRawRows.map((row) => itemOf(row));
    const ids = new Set(items.map(({ id }) => id));
    // Several trashed items can share one path, so each path leads to a list.
    const byPath = grouped(items, ({ path }) => normalizeFsPath(path));
    return grouped(items, (item) => {
      // A parent counts only if it is in the trash too.
      if (item.parentDriveItemId && ids.has(item.parentDriveItemId)) return item.parentDriveItemId;
      let { dirPath } = splitFsPath(item.path);
      // Climbs to the nearest folder with a keeper: for "a/b/c.md" it tries "a/b", then "a", and
      // stops at the empty path.
      while (dirPath) {
        const keeper = keeperOf(item, byPath.get(dirPath) ?? []);
        if (keeper) return keeper.id;
        dirPath = splitFsPath(dirPath).dirPath;
      }
      return "";
    });
  }
}
