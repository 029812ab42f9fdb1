/*
 * Declares tables that live on one device only: messages while they stream, state of browser tabs,
 * caches of files, folders, git and assets, and copies of unsaved work. `localOnlyTable` sets
 * `localOnly`, so sync neither fills nor uploads them, and a lost row does not come back through
 * sync. It also takes no third argument, so conditions on indexes and tracked columns cannot be
 * given here.
 */
import { integer, localOnlyTable, real, text } from "./table.ts";

/**
 * `by_created` serves reads by age across all threads, `by_thread` those of one thread.
 */
export const streaming_messages = localOnlyTable(
  {
    thread_id: text,
    space_id: text,
    user_id: text,
    user_message_id: text,
    role: text,
    model_id: text,
    config: text,
    files: text,
    agent_context_snapshot: text,
    sender_computer_id: text,
    global_message_order: integer,
    links: text,
    duration_ms: integer,
    created_at: integer,
    orphan_probe_count: integer,
    orphan_probed_at: integer,
  },
  { by_thread: ["thread_id"], by_created: ["created_at"] },
);

/**
 * With `order` second in `by_message`, the segments of one message come out sorted from the index.
 * `order` is an SQL keyword, so statements must quote it.
 */
export const streaming_segments = localOnlyTable(
  {
    message_id: text,
    thread_id: text,
    space_id: text,
    user_id: text,
    type: text,
    content: text,
    order: integer,
    created_at: integer,
  },
  { by_message: ["message_id", "order"], by_thread: ["thread_id"] },
);

/**
 * Shares `browser_tab_id` with `browser_tab_state_secret`; each has its own `schema_version` and
 * `updated_at`, so one half can be written without the other.
 */
export const browser_tab_state_safe = localOnlyTable({
  browser_tab_id: text,
  scroll_y: real,
  media_session_state: text,
  viewport_w: integer,
  viewport_h: integer,
  schema_version: integer,
  updated_at: integer,
});

export const browser_tab_state_secret = localOnlyTable({
  browser_tab_id: text,
  url: text,
  form_values: text,
  active_element_selector: text,
  schema_version: integer,
  updated_at: integer,
});

/**
 * `by_location` serves a lookup by its leading columns, such as all files of one owner, but not
 * one by `relative_path` alone.
 */
export const file_cache = localOnlyTable(
  {
    location_type: text,
    owner_id: text,
    relative_path: text,
    content_text: text,
    content_preview: text,
    content_hash: text,
    cached_at: integer,
  },
  { by_location: ["location_type", "owner_id", "relative_path"] },
);

export const fs_entries = localOnlyTable(
  {
    container_drive_item_id: text,
    parent_path: text,
    name: text,
    is_dir: integer,
    size: real,
    modified_at: integer,
    cached_at: integer,
  },
  { by_container_parent: ["container_drive_item_id", "parent_path"] },
);

/**
 * Entries in `fs_entries` carry no branch; the branch of a listing is recorded only here, together
 * with how far it was read (`has_more`, `cursor`).
 */
export const fs_dir_meta = localOnlyTable(
  {
    container_drive_item_id: text,
    parent_path: text,
    branch: text,
    cached_at: integer,
    has_more: integer,
    cursor: text,
    status: text,
  },
  { by_container_path: ["container_drive_item_id", "parent_path", "branch"] },
);

/**
 * Neither `cache_key` nor `repo_state` is indexed: they are compared within the rows of one item
 * and kind.
 */
export const git_cache = localOnlyTable(
  {
    drive_item_id: text,
    kind: text,
    cache_key: text,
    repo_state: text,
    payload: text,
    cached_at: integer,
  },
  { by_item: ["drive_item_id"], by_item_kind: ["drive_item_id", "kind"] },
);

export const asset_render_cache = localOnlyTable(
  {
    kind: text,
    url: text,
    status: text,
    local_uri: text,
    content_type: text,
    render_failed: integer,
    last_seen_at: integer,
  },
  { by_last_seen: ["last_seen_at"] },
);

/** Copies of what local storage may not have on the disk yet; `id` is the key there. */
export const unsent_entries = localOnlyTable({ written_at: integer, json: text });

/** Texts of files that the user has changed and not saved, as they were before; `id` names the file. */
export const edited_texts = localOnlyTable({ fingerprint: text, text });
