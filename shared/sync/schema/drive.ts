/*
 * Declares synced tables for drive items, storages, databases and secrets as plain data: column
 * types, indexes and, for drive items, extra rules for sync. `syncedTable` sets `localOnly` to
 * false on each, and the sync engine adds the key column `id`, so no table lists it. Rows refer to
 * each other by id columns alone, since a definition has no place for a foreign key. What a device
 * may write is decided apart from this, in the write catalogue.
 */
import { integer, real, syncedTable, text } from "./table.ts";

/** The folder that has an item's path up to its last slash. */
const folderOfNewItem = `
  SELECT id FROM drive_items AS folder
  WHERE folder.path = rtrim(rtrim(NEW.path, replace(NEW.path, '/', '')), '/') AND folder.path != ''
    AND folder.space_id = NEW.space_id AND folder.deleted_at IS NULL
    AND folder.parent_drive_item_id IS NULL
  LIMIT 1`;

/**
 * A new row's folder is found from its path: for "docs/a/b.txt" the inner `rtrim` strips every
 * character but the slash from the end, leaving "docs/a/", and the outer one leaves "docs/a". An
 * item without a slash, such as "b.txt", ends as the empty text and gets no folder. `path` is
 * tracked, so a queued move also tells the old path. SQLite uses the partial index `for_search`
 * only for a statement whose own condition implies `deleted_at IS NULL`.
 */
export const drive_items = syncedTable(
  {
    space_id: text,
    name: text,
    path: text,
    type: text,
    content_type: text,
    size: real,
    sort_key: text,
    created_by: text,
    sync_error: text,
    upload_progress: real,
    description: text,
    icon_url: text,
    parent_path: text,
    content_hash: text,
    parent_drive_item_id: text,
    branch: text,
    commit_hash: text,
    git_operation: text,
    uncommitted_count: integer,
    uncommitted_files: text,
    commits_ahead: integer,
    commits_behind: integer,
    git_checked_at: integer,
    app_repo_id: text,
    app_repo_provider: text,
    app_repo_status: text,
    app_repo_checked_at: integer,
    app_config: text,
    app_config_error: text,
    app_id: text,
    app_managed: integer,
    app_metadata: text,
    app_installation_state: text,
    app_installation_identity: text,
    app_installation_error: text,
    repo_url: text,
    mount_path: text,
    credential_id: text,
    computer_id: text,
    storage_id: text,
    checkout_computer_id: text,
    checkout_path: text,
    deployed_commit_hash: text,
    deleted_at: integer,
    delete_permanently_after: integer,
    cleanup_attempts: integer,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_space: ["space_id"],
    by_path: ["path"],
    by_sort_key: ["sort_key"],
    by_parent_path: ["parent_path"],
    // A search reads nothing but this, the newest first, and stops at its last hit.
    for_search: ["space_id", "updated_at", "deleted_at", "parent_drive_item_id", "path", "name"],
  },
  {
    indexConditions: { for_search: "deleted_at IS NULL" },
    trackedColumns: ["path"],
    parentOfNew: folderOfNewItem,
  },
);

/**
 * The write catalogue admits only PATCH here, so a device can change a storage, for instance by
 * setting `deleted_at`, but neither create nor remove one.
 */
export const storages = syncedTable(
  {
    space_id: text,
    provider: text,
    bucket: text,
    prefix: text,
    credentials_id: text,
    endpoint: text,
    region: text,
    provider_config: text,
    managed: integer,
    deleted_at: integer,
    cleanup_attempts: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"] },
);

/**
 * It has no index of its own and no entry in the write catalogue, so a device has no admitted way
 * to change these rows.
 */
export const databases = syncedTable({
  space_id: text,
  name: text,
  description: text,
  provider: text,
  provider_config: text,
  status: text,
  status_detail: text,
  deleted_at: integer,
  delete_permanently_after: integer,
  cleanup_attempts: integer,
  created_at: integer,
  updated_at: integer,
});

/**
 * `by_drive_item` finds the collections of one item without a walk through the whole space.
 */
export const secret_collections = syncedTable(
  {
    space_id: text,
    name: text,
    slug: text,
    drive_item_id: text,
    app_id: text,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_drive_item: ["drive_item_id"] },
);

/**
 * `space_id` is repeated beside `collection_id`, so the environments of a space are found without
 * a join.
 */
export const secret_environments = syncedTable(
  {
    collection_id: text,
    space_id: text,
    name: text,
    slug: text,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_collection: ["collection_id"] },
);

export const secrets = syncedTable(
  {
    value_id: text,
    space_id: text,
    collection_id: text,
    environment_id: text,
    type: text,
    body_mode: text,
    name: text,
    service: text,
    fields: text,
    metadata: text,
    expires_at: integer,
    last_used_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_type: ["type"] },
);
