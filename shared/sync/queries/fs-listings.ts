import { noQuery, type Query, sql } from "./sql.ts";

export interface Directory {
  containerId: string;
  path: string;
}

/**
 * What the cache has of directories: a row for each that is asked, with `entries` null where it is not cached.
 * They come as one text, a line each. As rows, whoever follows thousands would be handed all of them anew
 * after every change.
 */
export function selectListings(directories: readonly Directory[]): Query {
  if (directories.length === 0) return noQuery;
  const asked = directories.map(({ containerId, path }) => [containerId, path]);
  return sql`
    SELECT asked.value ->> 0 AS container_id, asked.value ->> 1 AS path, m.has_more, m.status,
      CASE WHEN m.id IS NOT NULL THEN coalesce((
        SELECT group_concat(json_array(e.name, e.is_dir, e.size), char(10)) FROM fs_entries e
        WHERE e.container_drive_item_id = m.container_drive_item_id
          AND e.parent_path = m.parent_path AND e.name IS NOT NULL
      ), '') END AS entries
    FROM json_each(${JSON.stringify(asked)}) asked LEFT JOIN fs_dir_meta m
      ON m.container_drive_item_id = asked.value ->> 0 AND m.parent_path = asked.value ->> 1`;
}
