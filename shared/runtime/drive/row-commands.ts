/*
 * Passes what the user does to rows on to the code that carries it out. Opening and the menus go
 * straight through, while renaming and deleting first check that the rows are entries of a
 * container and that their behavior allows it.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../app-runtime.ts";
import type { OpenOptions } from "../panes/open-defaults.ts";
import { createMenu } from "./menu/create-menu.ts";
import type { DriveMenu } from "./menu/menu-entry.ts";
import { rowMenu } from "./menu/row-menu.ts";
import type { DriveFlatRow } from "./tree/drive-row.ts";
import type { DriveTree } from "./tree/drive-tree.ts";
import { openRow } from "./tree/open-row.ts";
import { rowBehavior } from "./tree/row-behavior.ts";

/** What clicks, keys and menus do to the rows of the drive. */
export class RowCommands {
  constructor(
    private readonly runtime: AppRuntime,
    private readonly tree: DriveTree,
  ) {}

  open(row: DriveFlatRow, options: OpenOptions) {
    openRow(this.runtime, row, options);
  }

  menuOf(row: DriveFlatRow): DriveMenu {
    return rowMenu(this.runtime, this.tree, row);
  }

  createMenu(): DriveMenu {
    return createMenu(this.runtime, this.tree);
  }

  /** Answers whether the row can have another name. */
  rename(row: DriveFlatRow): boolean {
    // True means that the request went on to the name field, not that a new name has been taken.
    if (!row.flags.isFsEntry || !rowBehavior(row).canRename) return false;
    this.tree.nameField.rename(row.key, row.flags.isFolder ? "dir" : "file");
    return true;
  }

  /** A single one is easily hit by mistake, so that is asked. */
  async delete(rows: readonly DriveFlatRow[]): Promise<void> {
    const [first] = rows;
    // One row that can't be deleted stops the whole deletion. An empty list passes this check,
    // which is why the first row is tested as well.
    const canDelete = rows.every((row) => row.flags.isFsEntry && rowBehavior(row).canDelete);
    if (!first || !canDelete || !this.tree.warning.guard(first.key)) return;
    const { name } = first.node;
    const title = first.flags.isFolder ? t`Delete folder "${name}"?` : t`Delete file "${name}"?`;
    const question = {
      title,
      description: t`You can undo this right afterwards.`,
      confirmLabel: t`Delete`,
    };
    // With two or more rows the left side is already true, so the question is never put; its title
    // therefore only has to name one.
    if (rows.length > 1 || (await this.runtime.confirm({ ...question, danger: true }))) {
      await this.tree.changes.delete(rows);
    }
  }
}
