/*
 * Turns the raw rows of the open space into items and groups them by what they lie in. Rows and
 * managed storage ids go through `itemOf` into `items`, and both lookup maps derive from that
 * list, so a changed row reaches them through MobX. Unchanged items keep their identity between
 * runs, which spares observers that compare by reference. `close` has to be called, as the storage
 * rows are held until then.
 */
import { compareStructural, computed } from "mobx";
import { grouped } from "../../../../grouped.ts";
import { isRecord, listOf, parseRecord, textOf } from "../../../../json.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectManagedStorageIds } from "../../../../sync/queries/vault.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { SpaceRows } from "../../../ground/sync/space-rows.ts";
import type { DriveItem, DriveItemType } from "../drive-items.ts";
import { skillFolderKeys } from "../skill-folder-keys.ts";

/** The live items of the open space, and which lie in which. */
export class ItemIndex {
  private readonly managedStorages: SpaceRows;
  private known: ReadonlyMap<string, DriveItem> = new Map();

  constructor(private readonly runtime: AppRuntime) {
    this.managedStorages = new SpaceRows(runtime, selectManagedStorageIds);
  }

  close() {
    this.managedStorages.close();
  }

  /** An item stays the same object until something in it changes. */
  @computed get items(): readonly DriveItem[] {
    const rows = this.runtime.drive.data.activeRawRows;
    // Types are gathered before any item is built, since a row may come before the one it lies in.
    const types = new Map(rows.map(({ id, type }) => [id, type as DriveItemType]));
    const managed = this.managedStorages.rows.map(({ id }) => id);
    const items = rows.map((row) => {
      const item = itemOf(row, types.get(row.parent_drive_item_id), managed);
      const known = this.known.get(item.id);
      return known && compareStructural(known, item) ? known : item;
    });
    // A plain field, so writing it inside the computed notifies nobody. It is rebuilt from this
    // run alone, which drops items that are gone.
    this.known = new Map(items.map((item) => [item.id, item]));
    return items;
  }

  /** Items with this path above theirs, and those that lie in the item itself. */
  itemsIn(parentPath: string, parentItemId: string): readonly DriveItem[] {
    // No item comes up twice: one with a parent id is left out of the path groups, whatever its
    // parent path says.
    const inItem = this.byParentItem.get(parentItemId) ?? [];
    return [...inItem, ...(this.byParentPath.get(parentPath) ?? [])];
  }

  hasItemsInside({ id }: DriveItem): boolean {
    return this.byParentItem.has(id);
  }

  /** The keys of the directories that hold a skill. */
  @computed get skillFolders(): ReadonlySet<string> {
    return skillFolderKeys(this.runtime.drive.data.skillRows);
  }

  @computed private get byParentPath(): ReadonlyMap<string, DriveItem[]> {
    const outside = this.items.filter((item) => !item.parentDriveItemId);
    return grouped(outside, (item) => item.parentPath);
  }

  @computed private get byParentItem(): ReadonlyMap<string, DriveItem[]> {
    const inside = this.items.filter((item) => item.parentDriveItemId);
    return grouped(inside, (item) => String(item.parentDriveItemId));
  }
}

export function itemOf(
  row: SqlRow,
  containerType?: DriveItemType,
  managedStorageIds: readonly unknown[] = [],
): DriveItem {
  // The spread comes first so that the cleaned fields below win over the raw columns of the same
  // name. Only the number 1 makes an app public; null or `true` does not.
  const item = {
    ...camelCaseRow(row),
    path: textOf(row.path) ?? "",
    parentPath: textOf(row.parent_path) ?? "",
    containerType,
    appIsPublic: row.app_is_public === 1,
    isManaged: managedStorageIds.includes(row.storage_id),
  } as DriveItem;
  if (item.type === "app") item.componentTypes = componentTypesOf(row.app_config);
  return item;
}

function camelCaseRow(row: SqlRow): Record<string, unknown> {
  // `parent_drive_item_id` becomes `parentDriveItemId`. An underscore before a digit or a capital
  // stays.
  const camelCase = (column: string) =>
    column.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => [camelCase(column), value]),
  );
}

function componentTypesOf(appConfig: unknown): string[] {
  const components = listOf(parseRecord(appConfig)?.components).filter(isRecord);
  const types = components.map(({ type }) => textOf(type)).filter((type) => type !== undefined);
  // Drops empty types and repeats, keeping first appearance: "skill", "", "skill" gives just
  // "skill".
  return [...new Set(types.filter(Boolean))];
}
