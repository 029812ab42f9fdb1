import { action, observable } from "mobx";
import { SelectionModel } from "../../../ground/stores/selection-model.ts";
import { fsNodeKey, LOAD_MORE_KEY_PREFIX, movedAmong, parseFsNodeKey } from "../node-keys.ts";

/** What a list showed when it was left. */
export interface LeftView {
  spaceId: string | null;
  rows: readonly { key: string }[];
  scrollTop: number;
  rowHeight: number;
}

/**
 * The selected rows of a drive, and the one among them that the keys go on from. They are either items, or
 * files and folders of one container, so that whatever is done to them can be done to all.
 */
export class DriveSelection extends SelectionModel {
  @observable accessor cursorKey: string | null = null;
  /** The list shows this row once it is there, and then forgets it. */
  @observable accessor keyToShow: string | null = null;
  /** The list goes on from there when it shows again. */
  leftView: LeftView | null = null;
  /** When the row of the cursor has gone, the keys go on from its place. */
  private cursorIndex = 0;

  constructor(private readonly getKeys: () => readonly string[]) {
    super(getKeys);
  }

  @action override selectMultiple(keys: readonly string[]) {
    super.selectMultiple(keys);
    this.setCursor(keys.at(-1) ?? null);
  }

  @action override selectRange(key: string, mode: "replace" | "add") {
    const isOfGroup = groupOf(key);
    if (this.firstSelectedId && !isOfGroup(this.firstSelectedId)) return this.select(key);
    super.selectRange(key, mode);
    this.selectedIds = new Set([...this.selectedIds].filter(isOfGroup));
    this.setCursor(key);
  }

  /** Up or down by one row; answers the index of the row that the keys are on now, or -1. */
  @action moveCursor(step: 1 | -1, isExtending = false): number {
    const keys = this.getKeys();
    const next = Math.max(0, Math.min(this.nextIndex(keys, step), keys.length - 1));
    const key = keys[next];
    if (key === undefined) return -1;
    if (isExtending) this.selectRange(key, "replace");
    else this.select(key);
    return next;
  }

  /** What is selected stays so under its new key. */
  @action move(moves: ReadonlyMap<string, string>) {
    const moved = (key: string) => movedAmong(key, moves);
    if (![...this.selectedIds].some((key) => moved(key) !== key)) return;
    this.selectedIds = new Set([...this.selectedIds].map(moved));
    this.rangeAnchorId &&= moved(this.rangeAnchorId);
    this.cursorKey &&= moved(this.cursorKey);
  }

  /** Selects a row that may still be on its way, and has the list show it. */
  @action show(key: string) {
    this.select(key);
    this.keyToShow = key;
  }

  @action forgetKeyToShow() {
    this.keyToShow = null;
  }

  private nextIndex(keys: readonly string[], step: 1 | -1): number {
    if (this.cursorKey === null) return 0;
    const index = keys.indexOf(this.cursorKey);
    if (index >= 0) return index + step;
    return step > 0 ? this.cursorIndex : this.cursorIndex - 1;
  }

  private setCursor(key: string | null) {
    this.cursorKey = key;
    this.cursorIndex = key === null ? 0 : Math.max(0, this.getKeys().indexOf(key));
  }
}

/** Tells which keys may be selected with this one; there may be thousands. */
function groupOf(key: string): (other: string) => boolean {
  const place = parseFsNodeKey(key);
  if (place) {
    const container = fsNodeKey(place.containerId, "");
    return (other) => other.startsWith(container);
  }
  if (key.startsWith(LOAD_MORE_KEY_PREFIX)) return (other) => other === key;
  return (other) => !other.startsWith(LOAD_MORE_KEY_PREFIX) && parseFsNodeKey(other) === null;
}
