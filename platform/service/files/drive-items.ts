import { existsSync } from "node:fs";
import { driveSortKey, parentPathOf } from "#shared/sync/drive-item-paths.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { firstFreeName } from "#shared/sync/free-name.ts";
import type { Row } from "#shared/sync/schema.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { SyncedRows } from "../sync/synced-rows.ts";
import type { Containers } from "./containers.ts";
import { type EntryTrash, trashLastsMs } from "./entry-trash.ts";

/**
 * The items of drives. Whatever members do at once, they stay a tree: each that is not deleted has a path of
 * its own, in a folder that is there. Clients send only the outermost item that they change, so what lies
 * below it follows here.
 */
export class DriveItems {
  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly containers: Containers,
    private readonly trash: EntryTrash,
    private readonly clock: Clock,
  ) {}

  /**
   * Makes or changes an item as `wished`, or as near to that as the tree allows. A device that puts it into a
   * folder names that too: the folder may have got another path without the device's knowledge.
   */
  write(before: SqlRow | null, wished: Partial<Row<"drive_items">>, folderId?: string | null): void;
  write(before: SqlRow | null, wished: SqlRow, folderId?: string | null): void {
    const inFolder = { ...wished, ...this.placeIn(folderId, wished) };
    const item = { ...inFolder, ...this.placeFor(before, inFolder) };
    item.delete_permanently_after = isLive(item)
      ? null
      : (before?.delete_permanently_after ?? this.clock.now() + trashLastsMs);
    this.database.transaction(() => {
      const below = before ? this.itemsBelow(before) : [];
      this.put(item);
      if (before) this.takeAlong(below, before, item);
    });
  }

  /** Deletes an item for good, with all that was deleted below it and what their containers hold. */
  remove(item: SqlRow, userId = ""): void {
    this.database.transaction(() => {
      const below = this.itemsBelow(item);
      for (const gone of [item, ...below.filter((row) => !isLive(row))]) {
        const { id } = gone;
        this.leaveCheckout(gone, userId);
        this.rows.write("drive_items", String(id), null);
        this.containers.removeFiles(String(id));
        this.trash.removeAllOf(String(id));
      }
      const orphans = below.filter((row) => isLive(row) && folderOf(row) === item.path);
      for (const orphan of orphans) {
        this.write(orphan, { ...orphan, ...placement(orphan, nameOf(orphan)) });
      }
    });
  }

  /** Deletes for good what has been in the trash for its time. */
  removeExpired(): void {
    const now = this.clock.now();
    const deleted = this.database.all(
      `SELECT id FROM drive_items
       WHERE deleted_at IS NOT NULL AND coalesce(delete_permanently_after, 0) <= ?`,
      [now],
    );
    for (const { id } of deleted) {
      const item = this.rows.read("drive_items", String(id));
      if (!item) continue;
      if (item.delete_permanently_after !== null) this.remove(item);
      // It was deleted when nobody noted the time yet.
      else this.put({ ...item, delete_permanently_after: now + trashLastsMs });
    }
  }

  /** The folder of a repository stays on its computer, with all work that was not pushed. */
  private leaveCheckout(item: SqlRow, userId: string) {
    const folder = item.type === "mount" && item.repo_url ? this.containers.checkoutOf(item) : null;
    if (!folder || !existsSync(folder)) return;
    this.trash.putBack(String(item.id), folder);
    this.database.run("INSERT OR REPLACE INTO left_checkouts VALUES (?, ?, ?, ?, ?, ?, ?, ?)", [
      ...[item.id, item.space_id, item.checkout_computer_id, item.repo_url].map(String),
      String(item.checkout_path),
      this.clock.now(),
      String(item.name),
      userId,
    ]);
  }

  private takeAlong(below: SqlRow[], before: SqlRow, item: SqlRow) {
    const [from, to] = [String(before.path), item.path];
    const isMoved = typeof to === "string" && to !== "" && to !== from;
    const isDeleted = isLive(before) && !isLive(item);
    const isRestored = !isLive(before) && isLive(item);
    // The client has stamped these items too, and would else see their old time again.
    const { updated_at = null } = item;
    const times: SqlRow = updated_at === before.updated_at ? {} : { updated_at };
    for (const row of below) {
      const changes: SqlRow = {};
      if (isMoved) Object.assign(changes, placement(row, to + String(row.path).slice(from.length)));
      if (isDeleted && isLive(row)) {
        changes.deleted_at = item.deleted_at ?? null;
        changes.delete_permanently_after = item.delete_permanently_after ?? null;
      }
      if (Object.keys(changes).length > 0) this.put({ ...row, ...changes, ...times });
    }
    if (!isRestored) return;
    for (const { id } of below) {
      const row = this.rows.read("drive_items", String(id));
      // It may have come back with a folder in between.
      if (row && !isLive(row)) this.write(row, { ...row, ...times, deleted_at: null });
    }
  }

  private placeIn(folderId: string | null | undefined, wished: SqlRow): SqlRow {
    const folder = folderId ? this.rows.read("drive_items", folderId) : null;
    const isThere = folder?.path && isLive(folder) && folder.space_id === wished.space_id;
    if (!isThere || wished.parent_drive_item_id || folder.path === folderOf(wished)) return {};
    return placement(wished, `${folder.path}/${nameOf(wished)}`);
  }

  /** The place that an item gets when it can't have the one it wishes for. */
  private placeFor(before: SqlRow | null, wished: SqlRow): SqlRow {
    const path = wished.path;
    const stays = before !== null && isLive(before) && before.path === path;
    if (typeof path !== "string" || path === "" || !isLive(wished) || stays) return {};
    // It hangs on another item by its id.
    if (wished.parent_drive_item_id) return {};

    const isTaken = (path: string) => this.isTaken(path, wished);
    const isInItself = before !== null && isLive(before) && path.startsWith(`${before.path}/`);
    const folder = folderOf(wished);
    const isInFolder = folder === "" || (!isInItself && isTaken(folder));
    const free = firstFreeName(isInFolder ? path : nameOf(wished), isTaken);
    if (free === path) return {};
    const place = placement(wished, free);
    // An app may have another name than its path.
    return wished.name === nameOf(wished) ? { ...place, name: nameOf(place) } : place;
  }

  private isTaken(path: string, { id, space_id }: SqlRow): boolean {
    const sql = `SELECT 1 FROM drive_items
      WHERE space_id = ? AND path = ? AND id != ? AND deleted_at IS NULL
        AND parent_drive_item_id IS NULL LIMIT 1`;
    return this.database.all(sql, [space_id ?? null, path, id ?? null]).length > 0;
  }

  /**
   * What belongs to an item by its path, the outer ones first. Deleted items may have had the same path
   * before or since: each keeps what was deleted with it or out of it.
   */
  private itemsBelow({ id, space_id, path, ...item }: SqlRow): SqlRow[] {
    if (typeof path !== "string" || path === "") return [];
    // "0" is the character after the slash.
    const found = this.database.all(
      `SELECT * FROM drive_items WHERE space_id = ? AND path > ? || '/' AND path < ? || '0'
       ORDER BY length(path), delete_permanently_after DESC`,
      [space_id ?? null, path, path],
    ) as SqlRow[];
    if (found.length === 0) return [];
    const namesakes = this.database.all(
      `SELECT deleted_at, delete_permanently_after FROM drive_items
       WHERE space_id = ? AND path = ? AND id != ? AND deleted_at IS NOT NULL`,
      [space_id ?? null, path, id ?? null],
    ) as SqlRow[];
    const ends = namesakes.map(endOf);
    const end = endOf(item);
    return found.filter((row) => {
      const rowEnd = endOf(row);
      return rowEnd <= end && !ends.some((other) => rowEnd <= other && other < end);
    });
  }

  private put({ id, ...values }: SqlRow) {
    this.rows.write("drive_items", String(id), values);
  }
}

function isLive({ deleted_at }: SqlRow): boolean {
  return (deleted_at ?? null) === null;
}

/** By the service's clock, unlike `deleted_at`. */
function endOf(item: SqlRow): number {
  return isLive(item) ? Number.POSITIVE_INFINITY : Number(item.delete_permanently_after);
}

function folderOf({ path }: SqlRow): string {
  return parentPathOf(String(path)).slice(0, -1);
}

function nameOf({ path }: SqlRow): string {
  return String(path).slice(String(path).lastIndexOf("/") + 1);
}

function placement({ type }: SqlRow, path: string): SqlRow {
  return { path, parent_path: parentPathOf(path), sort_key: driveSortKey(String(type), path) };
}
