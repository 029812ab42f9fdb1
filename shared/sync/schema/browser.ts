/*
 * Defines the synced tables of the browser: the live tree of profiles, sessions, windows and tabs,
 * then history, downloads, extensions, preferences and bookmarks. Each level of the tree names the
 * one above by its id. Rows repeat the ids of their space, and often of their computer or user, so
 * they can be picked by those without a join. In a list of several columns the order matters,
 * since a lookup can use it only from the left.
 */
import { integer, syncedTable, text } from "./table.ts";

/**
 * The proxy and the control connection each keep a state, a reason and a time, so a failure of one
 * can be shown without touching the other.
 */
export const browser_profiles = syncedTable(
  {
    computer_id: text,
    space_id: text,
    name: text,
    provider: text,
    provider_ref: text,
    proxy_config: text,
    proxy_state: text,
    proxy_reason: text,
    proxy_checked_at: integer,
    automatic_verification_desired: integer,
    control_connection_state: text,
    control_connection_reason: text,
    control_connection_updated_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_computer: ["computer_id"], by_provider: ["provider"] },
);

/**
 * `ended_at` is apart from `started_at` and can be null, which leaves room for a session that has
 * not ended.
 */
export const browser_sessions = syncedTable(
  {
    profile_id: text,
    computer_id: text,
    space_id: text,
    provider: text,
    cdp_endpoint: text,
    url: text,
    protocol: text,
    provider_ref: text,
    started_at: integer,
    ended_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_computer: ["computer_id"], by_profile: ["profile_id"] },
);

export const browser_windows = syncedTable(
  {
    session_id: text,
    computer_id: text,
    space_id: text,
    provider: text,
    provider_window_id: text,
    title: text,
    focused: integer,
    incognito: integer,
    type: text,
    state: text,
    left: integer,
    top: integer,
    width: integer,
    height: integer,
    last_seen_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_computer: ["computer_id"], by_session: ["session_id"] },
);

/**
 * A tab names both its window and its session, so the tabs of a session are found without going
 * through its windows. `index` is a keyword of SQL and has to be quoted in a handwritten
 * statement, like "order" in the segments.
 */
export const browser_tabs = syncedTable(
  {
    session_id: text,
    window_id: text,
    computer_id: text,
    thread_id: text,
    space_id: text,
    provider_tab_id: text,
    url: text,
    title: text,
    active: integer,
    index: integer,
    favicon_url: text,
    incognito: integer,
    last_visible_at: integer,
    pinned: integer,
    discarded: integer,
    is_loading: integer,
    is_media_playing: integer,
    is_audio_muted: integer,
    can_go_back: integer,
    can_go_forward: integer,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_space: ["space_id"],
    by_session: ["session_id"],
    by_window: ["window_id"],
    by_computer: ["computer_id"],
    by_thread: ["thread_id"],
  },
);

/**
 * `by_listed` serves a list of history: with the space and `hidden` fixed, say at 0, the rows
 * already lie in the order of `last_visit_time` and need no sorting. `by_url_scope` finds one
 * address for one user in one space.
 */
export const browser_history_urls = syncedTable(
  {
    url: text,
    title: text,
    favicon_url: text,
    visit_count: integer,
    typed_count: integer,
    last_visit_time: integer,
    hidden: integer,
    month_bucket: text,
    space_id: text,
    user_id: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_space: ["space_id"],
    by_last_visit: ["last_visit_time"],
    by_typed_count: ["typed_count"],
    by_visit_count: ["visit_count"],
    by_url_scope: ["space_id", "user_id", "url"],
    by_listed: ["space_id", "hidden", "last_visit_time"],
  },
  { trackedColumns: ["visit_count", "typed_count"] },
);

/**
 * Each visit points to its address through `history_url_id`, and `from_visit_id` can name the
 * visit before it, so a chain of visits can be followed in both directions. There is no list for
 * the space alone, but `by_space_time` begins with it and serves that too.
 */
export const browser_history_visits = syncedTable(
  {
    history_url_id: text,
    visit_time: integer,
    transition: text,
    from_visit_id: text,
    browser_tab_id: text,
    duration_ms: integer,
    week_bucket: text,
    space_id: text,
    user_id: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_history_url: ["history_url_id"],
    by_visit_time: ["visit_time"],
    by_space_time: ["space_id", "visit_time"],
    by_from_visit: ["from_visit_id"],
    by_week_bucket: ["space_id", "user_id", "week_bucket"],
  },
);

/**
 * A download can have two places: a path in a container and a path on a computer, each with the id
 * that the path is relative to.
 */
export const browser_downloads = syncedTable(
  {
    space_id: text,
    user_id: text,
    browser_tab_id: text,
    thread_id: text,
    filename: text,
    url: text,
    mime_type: text,
    total_bytes: integer,
    state: text,
    container_drive_item_id: text,
    container_file_path: text,
    computer_id: text,
    computer_file_path: text,
    started_at: integer,
    completed_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_space_state: ["space_id", "state"], by_started: ["started_at"] },
);

/**
 * `extension_id` is a column beside the row's own `id`, so one extension can have a row for each
 * user and space.
 */
export const browser_extensions = syncedTable(
  {
    user_id: text,
    space_id: text,
    extension_id: text,
    version: text,
    name: text,
    icon_data_url: text,
    permissions: text,
    host_permissions: text,
    enabled: integer,
    bundle_hash: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_scope_extension: ["user_id", "space_id", "extension_id"],
    by_space: ["space_id"],
    by_user: ["user_id"],
  },
);

/**
 * These settings are apart from `browser_extensions`, so pinning or sorting an extension does not
 * change the row that holds its version and permissions.
 */
export const browser_extension_preferences = syncedTable(
  {
    user_id: text,
    space_id: text,
    browser_extension_id: text,
    pinned: integer,
    site_access_mode: text,
    allowed_sites: text,
    sort_order: integer,
    shortcut_overrides: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_scope: ["user_id", "space_id", "browser_extension_id"],
    by_space: ["space_id"],
    by_browser_extension: ["browser_extension_id"],
  },
  { trackedColumns: ["allowed_sites", "shortcut_overrides"] },
);

export const browser_adblock_preferences = syncedTable(
  {
    user_id: text,
    space_id: text,
    enabled: integer,
    allowlist_hosts: text,
    created_at: integer,
    updated_at: integer,
  },
  { by_scope: ["user_id", "space_id"], by_space: ["space_id"] },
  { trackedColumns: ["allowlist_hosts"] },
);

/**
 * The bookmarks form a tree through `parent_id`. `by_parent` ends with `position`, so the children
 * of one folder come out in their order. Its first two columns must be given as well: a lookup by
 * `parent_id` alone cannot start from the left of this list.
 */
export const bookmarks = syncedTable(
  {
    user_id: text,
    space_id: text,
    parent_id: text,
    kind: text,
    root_kind: text,
    title: text,
    url: text,
    favicon_url: text,
    position: integer,
    date_added: integer,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_parent: ["user_id", "space_id", "parent_id", "position"],
    by_url: ["user_id", "space_id", "url"],
    by_updated: ["user_id", "updated_at"],
  },
);
