import {
  anyOf,
  type Fragment,
  fragment,
  isLike,
  type Maybe,
  type Query,
  type Statement,
  sql,
  sqlIfGiven,
} from "./sql.ts";

export interface FsDirectory {
  containerId: string;
  parentPath: string;
}

export function selectFsEntries(directories: readonly FsDirectory[]): Query {
  return sqlIfGiven`
    SELECT container_drive_item_id, parent_path, name, is_dir, size, modified_at FROM fs_entries
    WHERE ${isOneOf(directories)} ORDER BY is_dir DESC, name ASC`;
}

export function selectFsDirMeta(directories: readonly FsDirectory[]): Query {
  return sqlIfGiven`
    SELECT container_drive_item_id, parent_path, has_more FROM fs_dir_meta
    WHERE ${isOneOf(directories)}`;
}

function isOneOf(directories: readonly FsDirectory[]): Fragment | null {
  const conditions = new Map(
    directories.map(({ containerId, parentPath }) => [
      JSON.stringify([containerId, parentPath]),
      fragment`container_drive_item_id = ${containerId} AND parent_path = ${parentPath}`,
    ]),
  );
  return conditions.size > 0 ? anyOf([...conditions.values()]) : null;
}

/** The cache holds the files of all spaces; only their containers say whose they are. */
export function searchFsEntries(spaceId: Maybe, pattern: Maybe): Query {
  return sqlIfGiven`
    SELECT f.container_drive_item_id, f.parent_path, f.name, f.is_dir, d.name AS container_name
    FROM fs_entries f CROSS JOIN drive_items d ON d.id = f.container_drive_item_id
    WHERE ${isLike(fragment`f.name`, pattern)} AND d.space_id = ${spaceId} AND d.deleted_at IS NULL
    ORDER BY f.modified_at DESC LIMIT 200`;
}

export function selectFsEntryName(
  containerId: string,
  parentPath: string,
  name: string,
): Statement {
  return sql`
    SELECT name FROM fs_entries
    WHERE container_drive_item_id = ${containerId} AND parent_path = ${parentPath} AND name = ${name}`;
}

export function deleteContainerFsEntries(containerId: string): Statement {
  return sql`DELETE FROM fs_entries WHERE container_drive_item_id = ${containerId}`;
}

export function deleteContainerFsDirMeta(containerId: string): Statement {
  return sql`DELETE FROM fs_dir_meta WHERE container_drive_item_id = ${containerId}`;
}
