import type { FsEntry } from "../fs-entry.ts";
import { isLike } from "./like.ts";
import {
  type Fragment,
  fragment,
  type Maybe,
  type Query,
  type Statement,
  sql,
  sqlIfGiven,
} from "./sql.ts";

export interface FsDirState {
  hasMore: boolean;
  cursor: string | null;
}

/** The cache holds the files of all spaces; only their containers say whose they are. */
export function searchFsEntries(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT f.container_drive_item_id, f.parent_path, f.name, f.is_dir, d.name AS container_name,
      d.type AS container_type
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

export function selectFsEntries(
  containerId: string,
  path: string,
  names: readonly string[],
): Statement {
  return sql`SELECT name, is_dir FROM fs_entries WHERE ${isIn(containerId, path)}
    AND name IN (SELECT value FROM json_each(${JSON.stringify(names)}))`;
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

export function countFsEntries(containerId: string, path: string): Statement {
  return sql`SELECT count(*) AS count FROM fs_entries WHERE ${isIn(containerId, path)}`;
}

/** What is listed of directories, by their paths. */
export type FsEntriesByPath = ReadonlyMap<string, readonly FsEntry[]>;

/** Only what differs is written, so that nobody who shows the rest has to read it again. */
export function replaceFsEntries(
  containerId: string,
  directories: FsEntriesByPath,
  time: number,
): Statement[] {
  return [
    sql`DELETE FROM fs_entries WHERE ${isOutdated(containerId, directories)}`,
    addFsEntries(containerId, directories, time),
  ];
}

/**
 * The cached entries that are not listed just so. Rows are compared as one text: SQLite would go through the
 * whole list for each one that differs in several columns.
 */
function isOutdated(containerId: string, directories: FsEntriesByPath): Fragment {
  return fragment`${isInOneOf(containerId, directories.keys())}
    AND parent_path || '/' || name || '/' || is_dir || '/' || ifnull(CAST(size AS INTEGER), '')
      || '/' || ifnull(CAST(modified_at AS INTEGER), '') NOT IN (
      SELECT (value ->> 0) || '/' || (value ->> 1) || '/' || (value ->> 2)
        || '/' || ifnull(CAST(value ->> 3 AS INTEGER), '')
        || '/' || ifnull(CAST(value ->> 4 AS INTEGER), '')
      FROM json_each(${entriesAsJson(directories)}))`;
}

/** Has a row when the directories are cached just as they are listed, and none of them is stale. */
export function selectIsCached(
  containerId: string,
  branch: string,
  directories: ReadonlyMap<string, FsDirState>,
  entries: FsEntriesByPath,
): Statement {
  const count = [...entries.values()].reduce((sum, { length }) => sum + length, 0);
  return sql`
    SELECT 1 AS is_cached WHERE ${directories.size} = (
        SELECT count(*) FROM ${asListed(directories)} JOIN fs_dir_meta ON parent_path = value ->> 0
        WHERE container_drive_item_id = ${containerId} AND branch = ${branch} AND status = 'ready'
          AND has_more = value ->> 1 AND cursor IS value ->> 2)
      AND ${count} = (
        SELECT count(*) FROM fs_entries WHERE ${isInOneOf(containerId, directories.keys())})
      AND NOT EXISTS (SELECT 1 FROM fs_entries WHERE ${isOutdated(containerId, entries)})`;
}

/** Leaves out the names that are there already. */
export function addFsEntries(
  containerId: string,
  directories: FsEntriesByPath,
  time: number,
): Statement {
  return sql`
    INSERT INTO fs_entries
      (id, container_drive_item_id, parent_path, name, is_dir, size, modified_at, cached_at)
    SELECT ${newId}, ${containerId},
      value ->> 0, value ->> 1, value ->> 2, value ->> 3, value ->> 4, ${time}
    FROM json_each(${entriesAsJson(directories)})
    WHERE (value ->> 0) || '/' || (value ->> 1) NOT IN (
      SELECT parent_path || '/' || name FROM fs_entries WHERE ${isInOneOf(containerId, directories.keys())})`;
}

/** Without the rows that have no name yet. */
function isInOneOf(containerId: string, paths: Iterable<string>): Fragment {
  return fragment`container_drive_item_id = ${containerId} AND name IS NOT NULL
    AND parent_path IN (SELECT value FROM json_each(${JSON.stringify([...paths])}))`;
}

function entriesAsJson(directories: FsEntriesByPath): string {
  const rows = [...directories].flatMap(([path, entries]) =>
    entries.map(({ name, type, size, modifiedAt }) => {
      return [path, name, Number(type === "dir"), size ?? null, modifiedAt ?? null];
    }),
  );
  return JSON.stringify(rows);
}

export function deleteFsEntries(
  containerId: string,
  path: string,
  names: readonly string[],
): Statement {
  return sql`
    DELETE FROM fs_entries WHERE ${isIn(containerId, path)}
      AND name IN (SELECT value FROM json_each(${JSON.stringify(names)}))`;
}

/** Counts the directories as cached. */
export function writeFsDirMeta(
  containerId: string,
  branch: string,
  directories: ReadonlyMap<string, FsDirState>,
  time: number,
): Statement[] {
  const listed = asListed(directories);
  return [
    sql`
      UPDATE fs_dir_meta SET branch = ${branch}, cached_at = ${time}, has_more = value ->> 1,
        cursor = value ->> 2, status = 'ready'
      FROM ${listed} WHERE container_drive_item_id = ${containerId} AND parent_path = value ->> 0`,
    sql`
      INSERT INTO fs_dir_meta
        (id, container_drive_item_id, parent_path, branch, cached_at, has_more, cursor, status)
      SELECT ${newId}, ${containerId}, value ->> 0, ${branch}, ${time}, value ->> 1, value ->> 2,
        'ready'
      FROM ${listed} WHERE value ->> 0 NOT IN (
        SELECT parent_path FROM fs_dir_meta WHERE container_drive_item_id = ${containerId})`,
  ];
}

function asListed(directories: ReadonlyMap<string, FsDirState>): Fragment {
  const rows = [...directories].map(([path, { hasMore, cursor }]) => {
    return [path, Number(hasMore), cursor];
  });
  return fragment`json_each(${JSON.stringify(rows)})`;
}

/** Keeps a directory that somebody looks at from being evicted. */
export function touchDirectory(containerId: string, path: string, time: number): Statement {
  return sql`UPDATE fs_dir_meta SET cached_at = ${time} WHERE ${isIn(containerId, path)}`;
}

export function invalidateDirectories(containerId: string, path: string): Statement {
  return sql`
    UPDATE fs_dir_meta SET status = 'stale', cached_at = 0 WHERE ${isAtOrBelow(containerId, path)}`;
}

/** Of one container, or of all. They keep their times, since most will turn out to be unchanged. */
export function invalidateAllDirectories(containerId: string | null): Statement {
  return sql`
    UPDATE fs_dir_meta SET status = 'stale' WHERE status = 'ready'
      AND container_drive_item_id = ifnull(${containerId}, container_drive_item_id)`;
}

export function selectCachedPaths(containerId: string): Statement {
  return sql`SELECT parent_path FROM fs_dir_meta WHERE container_drive_item_id = ${containerId}`;
}

export function deleteDirectories(containerId: string, paths: readonly string[]): Statement[] {
  const isConcerned = fragment`container_drive_item_id = ${containerId}
    AND parent_path IN (SELECT value FROM json_each(${JSON.stringify(paths)}))`;
  return [
    sql`DELETE FROM fs_entries WHERE ${isConcerned}`,
    sql`DELETE FROM fs_dir_meta WHERE ${isConcerned}`,
  ];
}

/** Those of the paths at or below which something is cached. */
export function selectKnownDirectories(containerId: string, paths: readonly string[]): Statement {
  // "0" is the character after the slash. By comparison the index finds them, and by `substr` it can't.
  const isKnown = fragment`container_drive_item_id = ${containerId}
    AND (parent_path = value OR (parent_path > value || '/' AND parent_path < value || '0'))`;
  return sql`
    SELECT value AS path FROM json_each(${JSON.stringify(paths)})
    WHERE EXISTS (SELECT 1 FROM fs_dir_meta WHERE ${isKnown})
      OR EXISTS (SELECT 1 FROM fs_entries WHERE ${isKnown})`;
}

/** After a rename or a move of a directory. What has been listed at its new place by now is newer, and stays. */
export function rekeyDirectories(containerId: string, from: string, to: string): Statement[] {
  const [moved, isConcerned] = [
    fragment`${to} || substr(parent_path, length(${from}) + 1)`,
    isAtOrBelow(containerId, from),
  ];
  const isListed = fragment`${moved} IN (
    SELECT parent_path FROM fs_dir_meta WHERE container_drive_item_id = ${containerId})`;
  return [
    sql`DELETE FROM fs_entries WHERE ${isConcerned} AND ${isListed}`,
    sql`DELETE FROM fs_dir_meta WHERE ${isConcerned} AND ${isListed}`,
    sql`UPDATE fs_entries SET parent_path = ${moved} WHERE ${isConcerned}`,
    sql`UPDATE fs_dir_meta SET parent_path = ${moved} WHERE ${isConcerned}`,
  ];
}

interface EntryPlace {
  dirPath: string;
  entryName: string;
}

/** Nothing else keeps the name that it gets: that would be the entry itself, listed anew. */
export function moveFsEntry(containerId: string, from: EntryPlace, to: EntryPlace): Statement[] {
  const isMoved = fragment`${isIn(containerId, from.dirPath)} AND name = ${from.entryName}`;
  const isThere = fragment`${isIn(containerId, to.dirPath)} AND name = ${to.entryName}`;
  return [
    sql`DELETE FROM fs_entries WHERE ${isThere} AND EXISTS (SELECT 1 FROM fs_entries WHERE ${isMoved})`,
    sql`
      UPDATE fs_entries SET parent_path = ${to.dirPath}, name = ${to.entryName} WHERE ${isMoved}`,
  ];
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
