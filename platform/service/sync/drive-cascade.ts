import { driveSortKey, parentPathOf } from "#shared/sync/drive-item-paths.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { Database } from "../database.ts";
import type { SyncedRows } from "./synced-rows.ts";

/**
 * Clients send only the outermost item that they move or delete. What lies below it goes with it: it
 * moves along, or is deleted too unless it was already.
 */
export function cascadeDriveItem(
  database: Database,
  rows: SyncedRows,
  before: SqlRow,
  changed: SqlRow,
): void {
  const { space_id, path } = before;
  if (typeof path !== "string" || path === "") return;
  const newPath = changed.path;
  const isMoved = typeof newPath === "string" && newPath !== "" && newPath !== path;
  const deletedAt = changed.deleted_at ?? null;
  if (!isMoved && deletedAt === null) return;

  // "0" is the character after the slash.
  const below = database.all(
    `SELECT id, type, path, deleted_at FROM drive_items
     WHERE space_id = ? AND path > ? || '/' AND path < ? || '0'`,
    [space_id as string, path, path],
  ) as SqlRow[];
  for (const item of below) {
    const values: SqlRow = {};
    if (isMoved) {
      const itemPath = newPath + String(item.path).slice(path.length);
      values.path = itemPath;
      values.parent_path = parentPathOf(itemPath);
      values.sort_key = driveSortKey(String(item.type), itemPath);
    }
    if (deletedAt !== null && item.deleted_at === null) values.deleted_at = deletedAt;
    if (Object.keys(values).length === 0) continue;
    // The client has stamped these items too, and would else see their old time again.
    if (changed.updated_at) values.updated_at = changed.updated_at;
    rows.write("drive_items", item.id as string, values);
  }
}
