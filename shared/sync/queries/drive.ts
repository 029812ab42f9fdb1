/*
 * Reads drive items, for whole lists or for single facts about one item. The queries that show
 * items share itemsWithApps, which adds what is known of a linked app; the narrow ones read a few
 * columns straight from drive_items. Whether items in the trash are included differs: just the two
 * queries for apps leave them out, so other callers have to look at deleted_at themselves where it
 * matters.
 */
import { fragment, type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/**
 * The left join keeps items without an app, whose app columns are then null. The aliases keep
 * these columns from mixing with those of the item.
 */
const itemsWithApps = fragment`
  SELECT d.*, a.is_public AS app_is_public, a.is_listed_in_store AS app_is_listed_in_store,
    a.published_at AS app_published_at, a.published_commit_hash AS published_commit_hash,
    a.icon_url AS app_icon_url, a.slug AS app_slug
  FROM drive_items d LEFT JOIN apps a ON a.id = d.app_id`;

/** Items in the trash too. */
export function selectDriveItems(spaceId: Maybe): Query {
  return sqlIfGiven`${itemsWithApps} WHERE d.space_id = ${spaceId} ORDER BY d.sort_key ASC`;
}

export function selectDriveItemById(itemId: Maybe): Query {
  return sqlIfGiven`${itemsWithApps} WHERE d.id = ${itemId} LIMIT 1`;
}

/**
 * An id without an item has no row, and the order of the ids isn't kept, so match the results by
 * id.
 */
export function selectDriveItemNames(itemIds: readonly string[]): Query {
  return sqlIfGiven`SELECT id, name, type FROM drive_items WHERE id IN (${itemIds})`;
}

export function selectDriveItemParent(itemId: string): Statement {
  return sql`SELECT parent_drive_item_id, type FROM drive_items WHERE id = ${itemId} LIMIT 1`;
}

export function selectDriveItemMount(itemId: string): Statement {
  return sql`SELECT type, mount_path, computer_id FROM drive_items WHERE id = ${itemId} LIMIT 1`;
}

export function selectDriveItemSpace(itemId: string): Statement {
  return sql`SELECT space_id, type FROM drive_items WHERE id = ${itemId} LIMIT 1`;
}

/**
 * Accepts an app item that has no app_id yet, which selectAppDriveItems leaves out.
 */
export function selectAppDriveItem(itemId: Maybe): Query {
  return sqlIfGiven`
    SELECT id AS drive_item_id, name AS app_name, space_id FROM drive_items
    WHERE id = ${itemId} AND type = 'app' AND deleted_at IS NULL LIMIT 1`;
}

/**
 * Requires an app_id, so each row can be matched to an app; items whose installation failed aren't
 * filtered out here.
 */
export function selectAppDriveItems(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT id, name, app_id, app_managed, credential_id, app_installation_state,
      app_installation_identity, app_installation_error, created_at
    FROM drive_items
    WHERE space_id = ${spaceId} AND type = 'app' AND app_id IS NOT NULL AND deleted_at IS NULL`;
}

/** Where all items of a space lie, those in the trash too. */
export function selectDriveItemPlaces(spaceId: string): Statement {
  return sql`
    SELECT id, type, name, path, parent_drive_item_id, deleted_at FROM drive_items
    WHERE space_id = ${spaceId}`;
}
