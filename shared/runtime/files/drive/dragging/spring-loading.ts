import { runInAction } from "mobx";
import type { RowTree } from "../tree/row-tree.ts";
import type { DropTarget } from "./drop-target.ts";

/** Long enough to pass over a folder without opening it. */
const openingDelayMs = 800;

/** Opens the closed folder on which a drag rests. */
export class SpringLoading {
  private readonly opened = new Set<string>();
  private awaited: string | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly tree: RowTree) {}

  rest(target: DropTarget | null) {
    const isClosed = target !== null && typeof target !== "string" && !target.isExpanded;
    const key = isClosed && target.hasChildren ? target.key : null;
    if (key === this.awaited) return;
    clearTimeout(this.timer);
    this.awaited = key;
    if (key) this.timer = setTimeout(() => this.open(key), openingDelayMs);
  }

  /** Closes them again, but for those that lead to where the drag has ended. */
  end(target: DropTarget | null) {
    this.rest(null);
    const { allRows, expansion } = this.tree;
    let row = typeof target === "string" ? null : target;
    while (row) {
      this.opened.delete(row.key);
      const { parentKey } = row;
      row = (parentKey && allRows.find(({ key }) => key === parentKey)) || null;
    }
    runInAction(() => {
      for (const key of this.opened) expansion.collapse(key);
    });
    this.opened.clear();
  }

  private open(key: string) {
    this.awaited = null;
    if (this.tree.isExpanded(key)) return;
    this.opened.add(key);
    this.tree.toggleExpanded(key);
  }
}
