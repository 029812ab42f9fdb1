import { observable, runInAction, when } from "mobx";
import type { Named } from "#shared/runtime/files/drive/changes/name-field.ts";
import type { DropTarget } from "#shared/runtime/files/drive/dragging/drop-target.ts";
import type { DriveMenu } from "#shared/runtime/files/drive/menu/menu-entry.ts";
import { LOAD_MORE_KEY_PREFIX } from "#shared/runtime/files/drive/node-keys.ts";
import type { RowCommands } from "#shared/runtime/files/drive/row-commands.ts";
import type { DriveTrash } from "#shared/runtime/files/drive/trash/drive-trash.ts";
import type { DriveFlatRow } from "#shared/runtime/files/drive/tree/drive-row.ts";
import type { DriveTree } from "#shared/runtime/files/drive/tree/drive-tree.ts";
import type { OpenOptions } from "#shared/runtime/workspace/panes/open-defaults.ts";
import type { MenuPoint } from "../components/menu/native-menu.ts";
import { droppedFiles } from "./dragging/dropped-files.ts";

/** What a list of rows needs of the drive; samples make theirs up. */
export type RowsOfDrive = Pick<
  DriveTree,
  "rows" | "selection" | "toggleExpanded" | "loadMore" | "warning"
> &
  Partial<
    Pick<DriveTree, "nameField" | "uploads" | "dragging"> & Pick<DriveTrash, "leavingIds">
  > & {
    /** What is dropped beside the rows; the top of the drive unless given. */
    base?: DropTarget;
  };

export type CommandsOfDrive = Pick<RowCommands, "open"> & Partial<RowCommands>;

export type KeyPress = Pick<KeyboardEvent, "key" | "shiftKey" | "ctrlKey" | "metaKey">;
type Click = Pick<MouseEvent, "detail" | "shiftKey" | "ctrlKey" | "metaKey">;

/** A page that was loaded comes to the rows by way of the cache; one that failed never does. */
const pageArrivalMs = 5000;

/** What the rows of one list share: which of them the keys act on, and how each opens. */
export class DriveList {
  /** For `aria-activedescendant`: the list itself has the keyboard. */
  readonly cursorElementId = crypto.randomUUID();
  /** The rows "Load more…" whose page is on its way. */
  readonly loading = observable.set<string>();
  /** Whose field for a name was drawn last. */
  namedEntry: Named | null = null;
  /** The list's view says how: whatever opens or closes stays under the pointer. */
  keepInPlace = (_index: number) => {};
  scrollTo = (_index: number) => {};
  focus = () => {};
  openMenu = (_menu: DriveMenu, _point: MenuPoint) => {};

  constructor(
    readonly drive: RowsOfDrive,
    private readonly commands: CommandsOfDrive,
  ) {}

  get selection() {
    return this.drive.selection;
  }

  toggle(row: DriveFlatRow) {
    this.keepInPlace(this.drive.rows.indexOf(row));
    this.drive.toggleExpanded(row.key);
  }

  /** Shift selects up to the row and opens nothing. */
  click(row: DriveFlatRow, click: Click) {
    const { nameField } = this.drive;
    if (nameField?.entry?.rowKey === row.key) return;
    void nameField?.finish({ isLeaving: true });
    if (click.shiftKey) return this.selection.handleClick(row.key, click);
    this.selection.select(row.key);
    // The second click of two would close the folder again.
    if (click.detail > 1 && canExpand(row)) return;
    this.open(row, { activate: !click.ctrlKey && !click.metaKey });
  }

  private open(row: DriveFlatRow, options: OpenOptions) {
    if (row.key.startsWith(LOAD_MORE_KEY_PREFIX)) return void this.loadMore(row);
    this.keepInPlace(this.drive.rows.indexOf(row));
    this.commands.open(row, options);
  }

  /** Answers whether the key means something here. */
  press({ key, shiftKey, ctrlKey, metaKey }: KeyPress): boolean {
    const { rows } = this.drive;
    const { cursorKey } = this.selection;
    const index = rows.findIndex((row) => row.key === cursorKey);
    const row = rows[index];
    if (key === "ArrowDown" || key === "ArrowUp") {
      this.scrollTo(this.selection.moveCursor(key === "ArrowDown" ? 1 : -1, shiftKey));
      return true;
    }
    if (shiftKey) return false;
    switch (key) {
      case "Home":
        return this.select(0);
      case "End":
        return this.select(rows.length - 1);
      case "ArrowRight":
        if (row && canExpand(row) && !row.isExpanded) this.toggle(row);
        else if (row?.isExpanded) this.select(index + 1);
        return true;
      case "ArrowLeft":
        if (row?.isExpanded) this.toggle(row);
        else if (row?.parentKey) this.select(rows.findIndex(({ key }) => key === row.parentKey));
        return true;
      case "Enter":
        if (row && (ctrlKey || metaKey || !this.commands.rename?.(row))) this.open(row, {});
        return true;
      case " ":
        if (row) this.open(row, {});
        return true;
      case "Delete":
      case "Backspace":
        void this.commands.delete?.(this.selectedRows);
        return true;
      default:
        return false;
    }
  }

  /** Gives up what was begun last; answers whether there was anything. */
  escape(): boolean {
    const { nameField, selection } = this.drive;
    if (nameField?.isInSight) {
      nameField.cancel();
      return true;
    }
    const { hasSelection } = selection;
    selection.clear();
    return hasSelection;
  }

  drop(data: DataTransfer) {
    const { dragging } = this.drive;
    if (!dragging) return;
    const { draggedRows, grabbed, target } = dragging;
    if (grabbed) void (target && this.commands.moveInto?.(draggedRows, target));
    else void this.commands.takeFiles?.(droppedFiles(data), target);
    dragging.end();
  }

  /** The menu is for all selected rows when this is one of them. */
  showMenu(row: DriveFlatRow | undefined, point: MenuPoint) {
    if (!row || this.drive.nameField?.isInSight) return;
    if (row.flags.isFsEntry && !this.drive.warning.guard(row.key)) return;
    if (!this.selection.isSelected(row.key)) this.selection.select(row.key);
    if (row.key.startsWith(LOAD_MORE_KEY_PREFIX)) return;
    const menu = this.commands.menuOf?.(row, this.selectedRows);
    if (menu) this.openMenu(menu, point);
  }

  /** Of the empty space below the rows. */
  showCreateMenu(point: MenuPoint) {
    if (this.drive.nameField?.isInSight) return;
    this.selection.clear();
    const menu = this.commands.createMenu?.();
    if (menu) this.openMenu(menu, point);
  }

  get cursorRow(): DriveFlatRow | undefined {
    return this.drive.rows.find(({ key }) => key === this.selection.cursorKey);
  }

  private get selectedRows(): DriveFlatRow[] {
    return this.drive.rows.filter(({ key }) => this.selection.isSelected(key));
  }

  /** Of one row, for the button in it. */
  menuOf(row: DriveFlatRow): DriveMenu | undefined {
    return this.commands.menuOf?.(row, [row]);
  }

  private async loadMore(row: DriveFlatRow) {
    if (this.loading.has(row.key)) return;
    const above = this.drive.rows[this.drive.rows.indexOf(row) - 1];
    runInAction(() => this.loading.add(row.key));
    await this.drive.loadMore(row);
    runInAction(() => this.loading.delete(row.key));

    const keyBelow = () => {
      const { rows } = this.drive;
      return rows[rows.findIndex(({ key }) => key === above?.key) + 1]?.key;
    };
    const hasArrived = when(() => keyBelow() !== row.key, { timeout: pageArrivalMs });
    // The keys go on where the reader was, not at the end of the page or at the top of the tree.
    await hasArrived.then(
      () => {
        const next = keyBelow();
        if (next && this.selection.isSelected(row.key)) this.selection.select(next);
      },
      () => {},
    );
  }

  private select(index: number): true {
    const row = this.drive.rows[index];
    if (row) {
      this.selection.select(row.key);
      this.scrollTo(index);
    }
    return true;
  }
}

/** Whether the row has something to show below it, and somewhere to take it from. */
export function canExpand({ flags, hasChildren, node }: DriveFlatRow): boolean {
  const reason = node.fsUnavailableReason;
  return flags.isContainer && hasChildren && reason !== "unlinked" && reason !== "no-computer";
}
