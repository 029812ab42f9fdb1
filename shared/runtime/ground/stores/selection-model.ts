import { action, computed, observableRef } from "mobx";

export interface ClickModifiers {
  shiftKey: boolean;
  metaKey: boolean;
  ctrlKey: boolean;
}

/** Which rows of a list are selected. The list itself, in its order, belongs to the caller. */
export class SelectionModel {
  /** In the order of selecting; a change replaces the whole set. */
  @observableRef accessor selectedIds: ReadonlySet<string> = new Set();
  /** The end of a range that the next selected range starts from. */
  @observableRef accessor rangeAnchorId: string | null = null;

  constructor(private readonly getIds: () => readonly string[]) {}

  @computed get hasSelection(): boolean {
    return this.selectedIds.size > 0;
  }

  @computed get isMultiSelect(): boolean {
    return this.selectedIds.size > 1;
  }

  @computed get count(): number {
    return this.selectedIds.size;
  }

  @computed get selectedIdsArray(): string[] {
    return [...this.selectedIds];
  }

  get firstSelectedId(): string | null {
    const [first = null] = this.selectedIds;
    return first;
  }

  isSelected(id: string): boolean {
    return this.selectedIds.has(id);
  }

  isPrevSelected(id: string): boolean {
    return this.isNeighbourSelected(id, -1);
  }

  isNextSelected(id: string): boolean {
    return this.isNeighbourSelected(id, 1);
  }

  /** Applies a click on a row: a range with Shift, more or fewer with Meta or Control, else one. */
  handleClick(id: string, { shiftKey, metaKey, ctrlKey }: ClickModifiers) {
    const isAdding = metaKey || ctrlKey;
    if (shiftKey) this.selectRange(id, isAdding ? "add" : "replace");
    else if (isAdding) this.toggle(id);
    else this.select(id);
  }

  select(id: string) {
    this.selectMultiple([id]);
  }

  @action toggle(id: string) {
    const ids = new Set(this.selectedIds);
    if (!ids.delete(id)) ids.add(id);
    this.selectedIds = ids;
    this.rangeAnchorId = id;
  }

  @action selectRange(id: string, mode: "replace" | "add") {
    const ids = this.getIds();
    const start = ids.indexOf(this.rangeAnchorId ?? this.firstSelectedId ?? "");
    const end = ids.indexOf(id);
    if (start < 0 || end < 0) return this.select(id);
    const range = ids.slice(Math.min(start, end), Math.max(start, end) + 1);
    this.selectedIds = new Set(mode === "add" ? [...this.selectedIds, ...range] : range);
  }

  @action selectMultiple(ids: readonly string[]) {
    this.selectedIds = new Set(ids);
    this.rangeAnchorId = ids.at(-1) ?? null;
  }

  clear() {
    this.selectMultiple([]);
  }

  private isNeighbourSelected(id: string, step: 1 | -1): boolean {
    // Mostly nothing is selected, and the list may be long.
    if (!this.hasSelection) return false;
    const index = this.indexes.get(id) ?? Number.NaN;
    const neighbour = this.getIds()[index + step];
    return neighbour !== undefined && this.isSelected(neighbour);
  }

  /** Every row in view asks for its neighbours. */
  @computed private get indexes(): ReadonlyMap<string, number> {
    return new Map(this.getIds().map((id, index) => [id, index]));
  }
}
