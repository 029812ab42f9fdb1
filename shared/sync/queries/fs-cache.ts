import type { FsEntry, FsEntryType } from "../fs-entry.ts";
import {
  fragment,
  isLike,
  type Maybe,
  type Query,
  type Statement,
  sql,
  sqlIfGiven,
} from "./sql.ts";

export interface FsDirMeta {
  branch: string;
  hasMore: boolean;
  cursor: string | null;
  time: number;
}

/** The cache holds the files of all spaces; only their containers say whose they are. */
export function searchFsEntries(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT f.container_drive_item_id, f.parent_path, f.name, f.is_dir, d.name AS container_name
    FROM fs_entries f CROSS JOIN drive_items d ON d.id = f.container_drive_item_id
    WHERE ${isLike(fragment`f.name`, pattern)} AND d.space_id = ${spaceId} AND d.deleted_at IS NULL
    ORDER BY f.modified_at DESC LIMIT 200`;
}

const isIn = (containerId: string, path: string) =>
  fragment`container_drive_item_id = ${containerId} AND parent_path = ${path}`;

/** The directory and all below it; with the empty path, the whole container. */
const isAtOrBelow = (containerId: string, path: string) =>
  path
    ? fragment`container_drive_item_id = ${containerId}
        AND (parent_path = ${path} OR substr(parent_path, 1, length(${path}) + 1) = ${`${path}/`})`
    : fragment`container_drive_item_id = ${containerId}`;

const newId = fragment`lower(printf('%s-%s-4%s-a%s-%s', hex(randomblob(4)), hex(randomblob(2)),
  substr(hex(randomblob(2)), 2), substr(hex(randomblob(2)), 2), hex(randomblob(6))))`;

export function selectFsEntryName(containerId: string, path: string, name: string): Statement {
  return sql`SELECT name FROM fs_entries WHERE ${isIn(containerId, path)} AND name = ${name}`;
}

export function selectDirectoryEntries(containerId: string, path: string): Statement {
  return sql`
    SELECT name, is_dir, size, modified_at FROM fs_entries
    WHERE ${isIn(containerId, path)} ORDER BY is_dir DESC, name ASC`;
}

export function selectDirectoryMeta(containerId: string, path: string): Statement {
  return sql`
    SELECT cached_at, has_more, cursor, status FROM fs_dir_meta
    WHERE ${isIn(containerId, path)} LIMIT 1`;
}

/** The last one in the order of the pages, up to which the directory is known. */
export function selectLastDirectoryEntry(containerId: string, path: string): Statement {
  return sql`
    SELECT name, is_dir FROM fs_entries WHERE ${isIn(containerId, path)} AND name IS NOT NULL
    ORDER BY is_dir ASC, name DESC LIMIT 1`;
}

/** Only what differs is written, so that nobody who shows the rest has to read it again. */
export function replaceDirectoryEntries(
  containerId: string,
  path: string,
  entries: readonly FsEntry[],
  time: number,
): Statement[] {
  const deleteOthers = sql`
    DELETE FROM fs_entries WHERE ${isIn(containerId, path)} AND name IS NOT NULL
      AND (name, is_dir, ifnull(size, -1), ifnull(modified_at, -1)) NOT IN (
        SELECT value ->> 0, value ->> 1, ifnull(value ->> 2, -1), ifnull(value ->> 3, -1)
        FROM json_each(${entriesAsJson(entries)}))`;
  return [deleteOthers, addDirectoryEntries(containerId, path, entries, time)];
}

/** Leaves out the names that are there already. */
export function addDirectoryEntries(
  containerId: string,
  path: string,
  entries: readonly FsEntry[],
  time: number,
): Statement {
  return sql`
    INSERT INTO fs_entries
      (id, container_drive_item_id, parent_path, name, is_dir, size, modified_at, cached_at)
    SELECT ${newId}, ${containerId}, ${path},
      value ->> 0, value ->> 1, value ->> 2, value ->> 3, ${time}
    FROM json_each(${entriesAsJson(entries)})
    WHERE value ->> 0 NOT IN (
      SELECT name FROM fs_entries WHERE ${isIn(containerId, path)} AND name IS NOT NULL)`;
}

function entriesAsJson(entries: readonly FsEntry[]): string {
  const rows = entries.map(({ name, type, size, modifiedAt }) => {
    return [name, Number(type === "dir"), size ?? null, modifiedAt ?? null];
  });
  return JSON.stringify(rows);
}

export function deleteDirectoryEntries(
  containerId: string,
  path: string,
  names: readonly string[],
): Statement {
  return sql`
    DELETE FROM fs_entries WHERE ${isIn(containerId, path)}
      AND name IN (SELECT value FROM json_each(${JSON.stringify(names)}))`;
}

/** Counts the directory as cached. */
export function writeDirectoryMeta(
  containerId: string,
  path: string,
  { branch, hasMore, cursor, time }: FsDirMeta,
): Statement[] {
  return [
    sql`
      UPDATE fs_dir_meta SET branch = ${branch}, cached_at = ${time}, has_more = ${hasMore},
        cursor = ${cursor}, status = 'ready'
      WHERE ${isIn(containerId, path)}`,
    sql`
      INSERT INTO fs_dir_meta
        (id, container_drive_item_id, parent_path, branch, cached_at, has_more, cursor, status)
      SELECT ${newId}, ${containerId}, ${path}, ${branch}, ${time}, ${hasMore}, ${cursor}, 'ready'
      WHERE NOT EXISTS (SELECT 1 FROM fs_dir_meta WHERE ${isIn(containerId, path)})`,
  ];
}

/** Keeps a directory that somebody looks at from being evicted. */
export function touchDirectory(containerId: string, path: string, time: number): Statement {
  return sql`UPDATE fs_dir_meta SET cached_at = ${time} WHERE ${isIn(containerId, path)}`;
}

export function invalidateDirectories(containerId: string, path: string): Statement {
  return sql`
    UPDATE fs_dir_meta SET status = 'stale', cached_at = 0 WHERE ${isAtOrBelow(containerId, path)}`;
}

/** Of all containers. They keep their times, since most will turn out to be unchanged. */
export function invalidateAllDirectories(): Statement {
  return sql`UPDATE fs_dir_meta SET status = 'stale' WHERE status = 'ready'`;
}

/** Drops what is cached of directories below `path` that have gone from there. */
export function deleteLostDirectories(containerId: string, path: string): Statement[] {
  const prefix = path && `${path}/`;
  const name = fragment`substr(parent_path, length(${prefix}) + 1,
    instr(substr(parent_path, length(${prefix}) + 1) || '/', '/') - 1)`;
  // Directories stand before files, so all of them are listed once the pages have come to a file.
  const isLost = fragment`${isAtOrBelow(containerId, path)} AND parent_path != ${path}
    AND ${name} NOT IN (
      SELECT name FROM fs_entries WHERE ${isIn(containerId, path)} AND is_dir AND name IS NOT NULL)
    AND EXISTS (
      SELECT 1 FROM fs_dir_meta WHERE ${isIn(containerId, path)}
        AND (NOT has_more OR cursor LIKE 'f:%'))`;
  return [
    sql`
      DELETE FROM fs_entries WHERE container_drive_item_id = ${containerId}
        AND parent_path IN (SELECT parent_path FROM fs_dir_meta WHERE ${isLost})`,
    sql`DELETE FROM fs_dir_meta WHERE ${isLost}`,
  ];
}

export function deleteDirectories(containerId: string, path: string): Statement[] {
  const isConcerned = isAtOrBelow(containerId, path);
  return [
    sql`DELETE FROM fs_entries WHERE ${isConcerned}`,
    sql`DELETE FROM fs_dir_meta WHERE ${isConcerned}`,
  ];
}

/** After a rename or a move of a directory. */
export function rekeyDirectories(containerId: string, from: string, to: string): Statement[] {
  const [moved, isConcerned] = [
    fragment`${to} || substr(parent_path, length(${from}) + 1)`,
    isAtOrBelow(containerId, from),
  ];
  return [
    sql`UPDATE fs_entries SET parent_path = ${moved} WHERE ${isConcerned}`,
    sql`UPDATE fs_dir_meta SET parent_path = ${moved} WHERE ${isConcerned}`,
  ];
}

/** A row without a name, for an entry that the user is about to name. */
export function insertFsPlaceholder(
  containerId: string,
  path: string,
  type: FsEntryType,
  time: number,
): Statement {
  return sql`
    INSERT INTO fs_entries (id, container_drive_item_id, parent_path, is_dir, cached_at)
    VALUES (${newId}, ${containerId}, ${path}, ${type === "dir"}, ${time})`;
}

export function deleteFsPlaceholders(
  containerId: string,
  path: string,
  type: FsEntryType,
): Statement {
  return sql`
    DELETE FROM fs_entries
    WHERE ${isIn(containerId, path)} AND name IS NULL AND is_dir = ${type === "dir"}`;
}

export function nameFsPlaceholders(
  containerId: string,
  path: string,
  type: FsEntryType,
  name: string,
): Statement {
  return sql`
    UPDATE fs_entries SET name = ${name}
    WHERE ${isIn(containerId, path)} AND name IS NULL AND is_dir = ${type === "dir"}`;
}

export function renameFsEntry(
  containerId: string,
  path: string,
  oldName: string,
  newName: string,
): Statement {
  return sql`
    UPDATE fs_entries SET name = ${newName} WHERE ${isIn(containerId, path)} AND name = ${oldName}`;
}

export function moveFsEntry(
  containerId: string,
  fromPath: string,
  toPath: string,
  name: string,
): Statement {
  return sql`
    UPDATE fs_entries SET parent_path = ${toPath}
    WHERE ${isIn(containerId, fromPath)} AND name = ${name}`;
}

export function deleteContainerFsEntries(containerId: string): Statement {
  return sql`DELETE FROM fs_entries WHERE container_drive_item_id = ${containerId}`;
}

export function deleteContainerFsDirMeta(containerId: string): Statement {
  return sql`DELETE FROM fs_dir_meta WHERE container_drive_item_id = ${containerId}`;
}

/** Rows of releases that did not note which directories are whole. */
export const deleteLegacyFsRows: readonly Statement[] = [
  sql`DELETE FROM fs_dir_meta WHERE status IS NULL`,
  sql`
    DELETE FROM fs_entries WHERE (container_drive_item_id, parent_path) NOT IN
      (SELECT container_drive_item_id, parent_path FROM fs_dir_meta)`,
];
