import { observable, runInAction, when } from "mobx";
import { LOAD_MORE_KEY_PREFIX } from "#shared/runtime/drive/node-keys.ts";
import type { DriveFlatRow } from "#shared/runtime/drive/tree/drive-row.ts";
import type { DriveTree } from "#shared/runtime/drive/tree/drive-tree.ts";
import type { OpenOptions } from "#shared/runtime/panes/open-defaults.ts";
import { SelectionModel } from "#shared/runtime/selection/selection-model.ts";

/** What a list of rows needs of the drive; samples make theirs up. */
export type RowsOfDrive = Pick<DriveTree, "rows" | "toggleExpanded" | "loadMore" | "warning">;

type OpenRow = (row: DriveFlatRow, options: OpenOptions) => void;

/** A page that was loaded comes to the rows by way of the cache; one that failed never does. */
const PAGE_ARRIVAL_MS = 5000;

/** What the rows of one list share: which of them the keys act on, and how each opens. */
export class DriveList {
  readonly selection = new SelectionModel(() => this.drive.rows.map(({ key }) => key));
  /** For `aria-activedescendant`: the list itself has the keyboard. */
  readonly selectedElementId = crypto.randomUUID();
  /** The rows "Load more…" whose page is on its way. */
  readonly loading = observable.set<string>();
  /** The list's view says how: whatever opens or closes stays under the pointer. */
  keepInPlace = (_index: number) => {};
  scrollTo = (_index: number) => {};

  constructor(
    readonly drive: RowsOfDrive,
    private readonly openRow: OpenRow,
  ) {}

  toggle(row: DriveFlatRow) {
    this.keepInPlace(this.drive.rows.indexOf(row));
    this.drive.toggleExpanded(row.key);
  }

  click(row: DriveFlatRow, { ctrlKey, metaKey }: Pick<MouseEvent, "ctrlKey" | "metaKey">) {
    this.selection.select(row.key);
    this.open(row, { activate: !ctrlKey && !metaKey });
  }

  private open(row: DriveFlatRow, options: OpenOptions) {
    if (row.key.startsWith(LOAD_MORE_KEY_PREFIX)) return void this.loadMore(row);
    this.keepInPlace(this.drive.rows.indexOf(row));
    this.openRow(row, options);
  }

  /** Answers whether the key means something here. */
  press(key: string, isModified: boolean): boolean {
    const { rows } = this.drive;
    const index = rows.findIndex((row) => this.selection.isSelected(row.key));
    const row = rows[index];
    switch (key) {
      case "ArrowDown":
        return this.select(index + 1);
      case "ArrowUp":
        return this.select(Math.max(0, index - 1));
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
      case " ":
        if (row) this.open(row, { activate: !isModified });
        return true;
      default:
        return false;
    }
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
    const hasArrived = when(() => keyBelow() !== row.key, { timeout: PAGE_ARRIVAL_MS });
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
