import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import type { OpenOptions } from "../../workspace/panes/open-defaults.ts";
import { connectedFolderText } from "./changes/connected-folder-text.ts";
import { canReceiveRow, type DropTarget } from "./dragging/drop-target.ts";
import { type DroppedFiles, FileDrops } from "./dragging/file-drops.ts";
import { RowMoves } from "./dragging/row-moves.ts";
import { createMenu } from "./menu/create-menu.ts";
import type { DriveMenu } from "./menu/menu-entry.ts";
import { folderMenu, rowMenu } from "./menu/row-menu.ts";
import { parseFsNodeKey } from "./node-keys.ts";
import type { DriveFlatRow } from "./tree/drive-row.ts";
import { openRow } from "./tree/open-row.ts";
import { hangsOnItem, rowBehavior } from "./tree/row-behavior.ts";
import type { RowTree } from "./tree/row-tree.ts";

/** What clicks, keys, menus and drops do to the rows of the drive. */
export class RowCommands {
  private readonly moves: RowMoves;
  private readonly fileDrops: FileDrops;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: RowTree,
  ) {
    this.moves = new RowMoves(runtime, tree);
    this.fileDrops = new FileDrops(runtime, tree);
  }

  open(row: DriveFlatRow, options: OpenOptions) {
    if (rowBehavior(row).canOpen) openRow(this.runtime, this.tree, row, options);
  }

  /** `selected` has the row itself too. */
  menuOf(row: DriveFlatRow, selected: readonly DriveFlatRow[]): DriveMenu {
    return rowMenu(this.runtime, this.tree, row, selected);
  }

  /** Of the empty space below the rows. */
  createMenu(): DriveMenu {
    const { runtime, tree } = this;
    return tree.base === "root" ? createMenu(runtime, tree) : folderMenu(runtime, tree, tree.base);
  }

  /** A folder of the drive, in another one or at the top. Its name can be typed at once. */
  async createFolder(above?: DriveFlatRow): Promise<void> {
    const { expansion, itemChanges, nameField, selection } = this.tree;
    const folder = await itemChanges.createFolder(above?.node.item.path ?? "");
    if (!folder) return;
    if (above) expansion.expand(above.key);
    selection.show(folder.id);
    nameField.renameItem(folder.id, folder.name);
  }

  /** Answers whether the row can have another name. */
  rename(row: DriveFlatRow): boolean {
    const { flags, key, node } = row;
    if (!rowBehavior(row).canRename || hangsOnItem(row)) return false;
    if (flags.isFsEntry) this.tree.nameField.rename(key, flags.isFolder ? "dir" : "file");
    else this.tree.nameField.renameItem(key, node.name);
    return true;
  }

  /** Puts them where they were dropped. What was deleted goes back to where it lay, wherever that is. */
  moveInto(rows: readonly DriveFlatRow[], target: DropTarget): Promise<void> {
    if (rows[0]?.node.item.deletedAt) return this.restore(rows);
    if (target !== "trash") return this.moves.moveInto(rows, target);
    return this.moveToTrash(rows.filter((row) => canReceiveRow(this.tree, row, target)));
  }

  /** Of a file that lies on a computer. */
  copyToDrive(row: DriveFlatRow): Promise<void> {
    return this.moves.copyToDrive(row);
  }

  takeFiles(files: DroppedFiles, target: DropTarget | null): Promise<void> {
    return this.fileDrops.take(files, target === "trash" ? null : target);
  }

  canDelete(row: DriveFlatRow): boolean {
    return rowBehavior(row).canDelete && !hangsOnItem(row);
  }

  /** By a key. A single file is easily hit by mistake, so that is asked. */
  async delete(rows: readonly DriveFlatRow[]): Promise<void> {
    const going = rows.filter((row) => this.canDelete(row));
    const [first] = going;
    if (!first) return;
    const { flags, key, node } = first;
    if (!flags.isFsEntry) return this.moveToTrash(going);
    if (!this.tree.warning.guard(key)) return;
    const { name } = node;
    const title = flags.isFolder ? t`Delete folder "${name}"?` : t`Delete file "${name}"?`;
    const { containerId = "" } = parseFsNodeKey(key) ?? {};
    const inConnected = connectedFolderText(this.runtime, containerId, 1);
    const question = {
      title,
      description: inConnected ?? t`You can undo this right afterwards.`,
      confirmLabel: t`Delete`,
    };
    if (going.length > 1 || (await this.runtime.confirm({ ...question, danger: true }))) {
      await this.moveToTrash(going);
    }
  }

  /** They are either items or files, as what is selected together always is. */
  moveToTrash(rows: readonly DriveFlatRow[]): Promise<void> {
    if (rows[0]?.flags.isFsEntry) return this.tree.changes.delete(rows);
    return this.tree.itemChanges.delete(rows.map(({ key }) => key));
  }

  /** Out of the trash. */
  restore(rows: readonly DriveFlatRow[]): Promise<void> {
    return this.tree.trash.restore(rows);
  }

  async deletePermanently(rows: readonly DriveFlatRow[]): Promise<void> {
    const count = rows.length;
    const name = rows[0]?.node.name || t`this item`;
    const isMeant = await this.runtime.confirm({
      title: count > 1 ? t`Permanently delete ${count} items?` : t`Permanently delete "${name}"?`,
      description: t`This cannot be undone.`,
      confirmLabel: t`Delete`,
      danger: true,
    });
    if (isMeant) await this.tree.trash.deletePermanently(rows);
  }
}
