/*
 * Turns deleted items and files into the rows of a tree, and restores or finally deletes what is
 * chosen there. Each deleted item is filed under its keeper, another deleted item, or else under
 * the top, and the levels of rows ask itemsIn for what lies below an id. Both row actions first
 * split the ids into files and items, since each kind goes to its own helper, and then report by
 * toast.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef } from "mobx";
import { grouped } from "../../../../grouped.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { DriveDragging } from "../dragging/drive-dragging.ts";
import type { DriveItem } from "../drive-items.ts";
import type { DriveItemChanges } from "../items/drive-item-changes.ts";
import { normalizeFsPath, splitFsPath } from "../node-keys.ts";
import { DriveSelection } from "../selection/drive-selection.ts";
import type { DriveFlatRow } from "../tree/drive-row.ts";
import { itemOf } from "../tree/item-index.ts";
import type { RowWarning } from "../tree/row-warning.ts";
import { keeperOf } from "./trash-keeper.ts";
import { TrashLevel } from "./trash-level.ts";
import type { TrashedFiles } from "./trashed-files.ts";

/**
 * What was deleted in the open space as rows: items, each below the one with which it comes back, and files of
 * containers. Nothing here fails: a toast tells what became of it.
 */
export class DriveTrash {
  /** Whether it shows in place of the tree. */
  @observable accessor isOpen = false;
  @observableRef accessor expandedIds: ReadonlySet<string> = new Set();
  readonly selection = new DriveSelection(() => this.rows.map(({ key }) => key));
  /** Takes what is dropped anywhere in it. */
  readonly base = "trash";
  private readonly top = new TrashLevel(this);

  constructor(
    private readonly runtime: AppRuntime,
    private readonly itemChanges: DriveItemChanges,
    readonly files: TrashedFiles,
    readonly warning: RowWarning,
    readonly dragging: DriveDragging,
  ) {}

  @computed get rows(): readonly DriveFlatRow[] {
    return this.top.rows;
  }

  get leavingIds(): ReadonlySet<string> {
    return this.itemChanges.leavingIds;
  }

  @action toggle() {
    this.isOpen = !this.isOpen;
  }

  @action toggleExpanded(itemId: string) {
    // A copy, because the field is observed by reference: a change within the old set would go
    // unnoticed. delete answers false when the id was not there, and then it is added.
    const expanded = new Set(this.expandedIds);
    if (!expanded.delete(itemId)) expanded.add(itemId);
    this.expandedIds = expanded;
  }

  async restore(rows: readonly DriveFlatRow[]): Promise<void> {
    const { toast } = this.runtime;
    const [fileIds, itemIds] = this.idsOf(rows);
    const names = await this.itemChanges.restore(itemIds);
    const files = await this.files.restore(fileIds);
    // One name is expected for each file that came back. With three ids and two names the error
    // shows, and the success toast still counts the two.
    if (files.length < fileIds.length) toast.error(t`Failed to restore`);
    names.push(...files);
    const count = names.length;
    const name = names[0] ?? "";
    if (count > 0) toast.success(count === 1 ? t`Restored "${name}"` : t`Restored ${count} items`);
  }

  async deletePermanently(rows: readonly DriveFlatRow[]): Promise<void> {
    const [fileIds, itemIds] = this.idsOf(rows);
    const areGone = await Promise.all([
      this.itemChanges.deletePermanently(itemIds),
      this.files.deletePermanently(fileIds),
    ]);
    if (areGone.includes(false)) this.runtime.toast.error(t`Failed to permanently delete`);
  }

  /** All its rows are there. */
  async loadMore() {}

  /** The empty id is the trash itself. */
  itemsIn(itemId: string): readonly DriveItem[] {
    const items = this.byKeeper.get(itemId) ?? [];
    // Files have no keeper, so they stand at the top beside the items filed under the empty id.
    return itemId ? items : [...items, ...this.files.items];
  }

  private idsOf(rows: readonly DriveFlatRow[]): [fileIds: string[], itemIds: string[]] {
    const ids = rows.map(({ key }) => key);
    // An id for which no folder is known counts as an item.
    const isFile = (id: string) => this.files.folderOf(id) !== undefined;
    return [ids.filter(isFile), ids.filter((id) => !isFile(id))];
  }

  @computed private get byKeeper(): ReadonlyMap<string, DriveItem[]> {
    const items = this.runtime.drive.data.trashedRawRows.map((row) => itemOf(row));
    const ids = new Set(items.map(({ id }) => id));
    const byPath = grouped(items, ({ path }) => normalizeFsPath(path));
    return grouped(items, (item) => {
      // The parent counts only while it is in the trash itself; otherwise the path decides.
      if (item.parentDriveItemId && ids.has(item.parentDriveItemId)) return item.parentDriveItemId;
      let { dirPath } = splitFsPath(item.path);
      // Goes up from the nearest folder: for docs/first/deep it tries docs/first, then docs. A
      // folder deleted before the item can't be its keeper, so the search passes on to the next
      // one above.
      while (dirPath) {
        const keeper = keeperOf(item, byPath.get(dirPath) ?? []);
        if (keeper) return keeper.id;
        dirPath = splitFsPath(dirPath).dirPath;
      }
      return "";
    });
  }
}
