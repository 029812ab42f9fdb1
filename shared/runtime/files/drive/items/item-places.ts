import { textOf } from "../../../../json.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { firstFreeName } from "../../../../sync/free-name.ts";
import { joinFsPath, movedPath, normalizeFsPath, splitFsPath } from "../node-keys.ts";
import { keeperOf } from "../trash/trash-keeper.ts";

/** An item as far as its place in the drive is concerned. */
export interface ItemPlace {
  readonly id: string;
  readonly type: string;
  /** The item that it hangs on by its id; its path then counts for nobody else. */
  readonly parentItemId: unknown;
  name: string;
  path: string;
  deletedAt: number | null;
  isMoved: boolean;
}

/**
 * The items of a space within one transaction, and where a change puts them. What lies below an item goes
 * with it, by the rules that the service follows when it is told of the outermost one.
 */
export class ItemPlaces {
  readonly changed = new Set<ItemPlace>();
  private readonly items: readonly ItemPlace[];

  constructor(rows: readonly SqlRow[]) {
    this.items = rows.map(placeOf);
  }

  /** Folders before what lies in them. */
  withIds(ids: readonly string[]): ItemPlace[] {
    const wanted = new Set(ids);
    const depthOf = ({ path }: ItemPlace) => path.split("/").length;
    const found = this.items.filter(({ id }) => wanted.has(id));
    return found.sort((a, b) => depthOf(a) - depthOf(b));
  }

  isTaken(path: string): boolean {
    return this.items.some(
      (item) => item.path === path && item.deletedAt === null && !item.parentItemId,
    );
  }

  freePath(path: string): string {
    return firstFreeName(path, (one) => this.isTaken(one));
  }

  rename(item: ItemPlace, name: string) {
    item.name = name;
    this.changed.add(item);
  }

  move(item: ItemPlace, path: string) {
    const from = item.path;
    if (path === from) return;
    for (const one of [...this.itemsBelow(item), item]) {
      one.path = movedPath(one.path, from, path);
      one.isMoved = true;
      this.changed.add(one);
    }
  }

  delete(item: ItemPlace, time: number) {
    for (const one of [...this.itemsBelow(item), item]) this.mark(one, time);
  }

  /** To where it was, or to the top when its folder is gone, and under another name when its own is taken. */
  restore(item: ItemPlace) {
    const below = this.itemsBelow(item);
    if (item.path && !item.parentItemId) {
      const { dirPath, entryName } = splitFsPath(item.path);
      const path = this.freePath(!dirPath || this.isTaken(dirPath) ? item.path : entryName);
      // An app may have another name than its path.
      if (item.name === entryName) item.name = splitFsPath(path).entryName;
      this.move(item, path);
    }
    for (const one of [...below, item]) this.mark(one, null);
  }

  private mark(item: ItemPlace, deletedAt: number | null) {
    item.deletedAt = deletedAt;
    this.changed.add(item);
  }

  /** Of a deleted item, what was deleted with it or out of it. */
  private itemsBelow(item: ItemPlace): ItemPlace[] {
    const isDeleted = item.deletedAt !== null;
    const folder = joinFsPath(item.path, "");
    const below = this.items.filter(
      ({ deletedAt, parentItemId, path }) =>
        (deletedAt !== null) === isDeleted &&
        (parentItemId === item.id || (folder !== "" && path.startsWith(folder))),
    );
    if (!isDeleted || below.length === 0) return below;
    const namesakes = this.items.filter(
      ({ deletedAt, path }) => deletedAt !== null && path === item.path,
    );
    return below.filter((one) => keeperOf(one, namesakes) === item);
  }
}

function placeOf(row: SqlRow): ItemPlace {
  const path = normalizeFsPath(textOf(row.path) ?? "");
  return {
    id: String(row.id),
    type: String(row.type),
    parentItemId: row.parent_drive_item_id,
    name: textOf(row.name) || splitFsPath(path).entryName,
    path,
    deletedAt: row.deleted_at === null ? null : Number(row.deleted_at),
    isMoved: false,
  };
}
