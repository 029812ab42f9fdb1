/*
 * Writes many changed drive items with a single UPDATE, which joins the table to a JSON list of
 * rows. An id that isn't in the table changes nothing.
 */
import { driveSortKey, parentPathOf } from "../drive-item-paths.ts";
import { type Statement, sql } from "./sql.ts";

export interface DriveItemChange {
  id: string;
  type: string;
  name: string;
  path: string;
  /** Else its path stays as it is written. */
  isMoved: boolean;
  /**
   * Written as given, so null takes the item out of the trash.
   */
  deletedAt: number | null;
}

export function changeDriveItems(changes: Iterable<DriveItemChange>, time: number): Statement {
  const rows = Array.from(changes, ({ id, type, name, path, isMoved, deletedAt }) => {
    // The order of the elements must match the indexes in the SQL. An item that isn't moved gives
    // three, such as ["a", "Notes", null]; `->> 3` then reads past the end and gives null, and
    // coalesce keeps the stored path.
    const place = isMoved ? [path, parentPathOf(path), driveSortKey(type, path)] : [];
    return [id, name, deletedAt, ...place];
  });
  return sql`
    UPDATE drive_items SET name = changed.value ->> 1, deleted_at = changed.value ->> 2,
      path = coalesce(changed.value ->> 3, drive_items.path),
      parent_path = coalesce(changed.value ->> 4, drive_items.parent_path),
      sort_key = coalesce(changed.value ->> 5, drive_items.sort_key), updated_at = ${time}
    FROM json_each(${JSON.stringify(rows)}) changed WHERE drive_items.id = changed.value ->> 0`;
}
