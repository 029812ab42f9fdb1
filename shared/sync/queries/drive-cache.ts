/*
 * Caches texts of files and results of git, and frees room when the caches grow too large. Rows
 * carry a cached_at that writing sets and touching renews; eviction goes by it, oldest first. The
 * size queries tell a caller how much is stored. Texts and git results are then dropped by halves,
 * while listings of directories go one directory at a time, either trimmed to their first entries
 * or deleted whole.
 */
import type { FileLocation } from "../../types/tab-config.ts";
import { type Fragment, fragment, type Statement, sql } from "./sql.ts";

// ---- texts of files

function ownerOf(location: FileLocation): string {
  // The id alone doesn't say which kind of owner it is, so the queries compare location_type as
  // well.
  return location.type === "container" ? location.containerId : location.computerId;
}

export function selectCachedText(location: FileLocation): Statement {
  return sql`
    SELECT id, content_text FROM file_cache
    WHERE location_type = ${location.type} AND owner_id = ${ownerOf(location)}
      AND relative_path = ${location.path} LIMIT 1`;
}

/**
 * Replaces a row that clashes on a unique key. The preview is the first 200 UTF-16 units of the
 * text, or all of a shorter one.
 */
export function writeCachedText(
  id: string,
  location: FileLocation,
  text: string,
  time: number,
): Statement {
  return sql`
    INSERT OR REPLACE INTO file_cache
      (id, location_type, owner_id, relative_path, content_text, content_preview, cached_at)
    VALUES (${id}, ${location.type}, ${ownerOf(location)}, ${location.path}, ${text},
      ${text.slice(0, 200)}, ${time})`;
}

/** Writes the whole row anew, of megabytes perhaps, so a text that was touched lately is left alone. */
export function touchCachedText(id: string, time: number): Statement {
  // With a time of 10,000,000, only a row cached before 6,400,000 is written; a later one matches
  // nothing and costs no rewrite.
  return sql`
    UPDATE file_cache SET cached_at = ${time}
    WHERE id = ${id} AND cached_at < ${time - 3_600_000}`;
}

export function deleteCachedTexts(ids: readonly string[]): Statement {
  // The ids travel as one JSON parameter, so the statement stays the same however many there are.
  // An empty list deletes nothing.
  return sql`
    DELETE FROM file_cache WHERE id IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
}

// ---- results of git

export function selectGitResult(id: string, repoState: string): Statement {
  // A result stored for another state of the repository gives no row, so the caller sees a miss.
  return sql`SELECT payload FROM git_cache WHERE id = ${id} AND repo_state = ${repoState}`;
}

/** Of whatever state of the repository. */
export function selectLastGitResult(id: string): Statement {
  return sql`SELECT payload FROM git_cache WHERE id = ${id}`;
}

export function writeGitResult(
  id: string,
  itemId: string,
  kind: string,
  cacheKey: string,
  repoState: string,
  payload: string,
  time: number,
): Statement {
  return sql`
    INSERT OR REPLACE INTO git_cache
      (id, drive_item_id, kind, cache_key, repo_state, payload, cached_at)
    VALUES (${id}, ${itemId}, ${kind}, ${cacheKey}, ${repoState}, ${payload}, ${time})`;
}

/**
 * Renews the age without looking at repo_state or payload, so that the result is evicted later.
 */
export function touchGitResult(id: string, time: number): Statement {
  return sql`UPDATE git_cache SET cached_at = ${time} WHERE id = ${id}`;
}

export function deleteGitResults(itemId: string): Statement {
  return sql`DELETE FROM git_cache WHERE drive_item_id = ${itemId}`;
}

export function deleteGitResultsOfKinds(itemId: string, kinds: readonly string[]): Statement {
  return sql`
    DELETE FROM git_cache WHERE drive_item_id = ${itemId}
      AND kind IN (SELECT value FROM json_each(${JSON.stringify(kinds)}))`;
}

export const deleteAllGitResults: Statement = sql`DELETE FROM git_cache`;

// ---- sizes, in characters, and what goes when they are too large

export const selectFsCacheSize: Statement = sql`
  SELECT ifnull(sum(ifnull(length(name), 0) + length(parent_path) + 40), 0) AS size FROM fs_entries`;

/**
 * sum() over an empty table is null, hence the ifnull that makes it 0.
 */
export const selectFileCacheSize: Statement = sql`
  SELECT ifnull(sum(length(content_text)), 0) AS size FROM file_cache`;

export const selectGitCacheSize: Statement = sql`
  SELECT ifnull(sum(length(payload)), 0) AS size FROM git_cache`;

/**
 * The division is between integers: of 5 rows the 2 oldest go, and of a single row none, so a lone
 * row stays however large it is. The table comes as a fragment because a name can't be a bound
 * parameter.
 */
const oldestHalf = (table: Fragment) => fragment`
  SELECT id FROM ${table} ORDER BY cached_at ASC LIMIT (SELECT count(*) / 2 FROM ${table})`;

export const deleteOldestTexts: Statement = sql`
  DELETE FROM file_cache WHERE id IN (${oldestHalf(fragment`file_cache`)})`;

export const deleteOldestGitResults: Statement = sql`
  DELETE FROM git_cache WHERE id IN (${oldestHalf(fragment`git_cache`)})`;

/** Of the directories that have entries, the one that was looked at longest ago. */
export const selectOldestDirectory: Statement = sql`
  SELECT container_drive_item_id, parent_path, count(*) AS entries FROM fs_entries
  WHERE (container_drive_item_id, parent_path) = (
    SELECT container_drive_item_id, parent_path FROM fs_dir_meta m
    WHERE EXISTS (SELECT 1 FROM fs_entries e
      WHERE e.container_drive_item_id = m.container_drive_item_id AND e.parent_path = m.parent_path)
    ORDER BY cached_at ASC LIMIT 1)
  GROUP BY container_drive_item_id, parent_path`;

/**
 * Counts from 0 in the same order as trimDirectory, so index `count - 1` is the last entry that
 * trimming to `count` keeps.
 */
export function selectEntryAt(containerId: string, path: string, index: number): Statement {
  return sql`
    SELECT name, is_dir FROM fs_entries
    WHERE container_drive_item_id = ${containerId} AND parent_path = ${path}
    ORDER BY is_dir DESC, name ASC LIMIT 1 OFFSET ${index}`;
}

/** Keeps the first `count` entries; the rest is a page that can be loaded again. */
export function trimDirectory(
  containerId: string,
  path: string,
  count: number,
  cursor: string,
): Statement[] {
  // Selects the directory itself, not those below it, and fits both tables because they share
  // these columns.
  const isIn = fragment`container_drive_item_id = ${containerId} AND parent_path = ${path}`;
  // SQLite takes OFFSET only after a LIMIT, and -1 means no limit. With a count of 100, a
  // directory of 250 entries loses the last 150. has_more and the cursor are written along with
  // this, so that the shortened list isn't taken for the whole directory.
  return [
    sql`UPDATE fs_dir_meta SET has_more = 1, cursor = ${cursor} WHERE ${isIn}`,
    sql`
      DELETE FROM fs_entries WHERE id IN (
        SELECT id FROM fs_entries WHERE ${isIn} ORDER BY is_dir DESC, name ASC
        LIMIT -1 OFFSET ${count})`,
  ];
}

/**
 * The meta row goes too, otherwise the directory would still count as cached, but with no entries.
 */
export function deleteDirectory(containerId: string, path: string): Statement[] {
  const isIn = fragment`container_drive_item_id = ${containerId} AND parent_path = ${path}`;
  return [sql`DELETE FROM fs_entries WHERE ${isIn}`, sql`DELETE FROM fs_dir_meta WHERE ${isIn}`];
}

/**
 * The fixed location_type spares texts of a computer, even under an equal id.
 */
export function deleteContainerTexts(containerId: string): Statement {
  return sql`
    DELETE FROM file_cache WHERE location_type = 'container' AND owner_id = ${containerId}`;
}
