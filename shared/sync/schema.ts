/*
 * Gathers the table definitions of the schema modules under their table names and derives the row
 * types from them. `SYNC_SCHEMA` is the single source: its keys make up `TableName`, and the
 * columns of each entry decide the fields of `Row`. A table added there is thus known to the types
 * without a further list.
 */
import type { SqlRow } from "./engine.ts";
import * as agents from "./schema/agents.ts";
import * as apps from "./schema/apps.ts";
import * as browser from "./schema/browser.ts";
import * as computers from "./schema/computers.ts";
import * as drive from "./schema/drive.ts";
import * as localOnly from "./schema/local-only.ts";
import * as spaces from "./schema/spaces.ts";
import * as threads from "./schema/threads.ts";

/** Every table of the local database, in the order in which they are created. */
export const SYNC_SCHEMA = {
  apps: apps.apps,
  spaces: spaces.spaces,
  user_space_memberships: spaces.user_space_memberships,
  space_invitations: spaces.space_invitations,
  computers: computers.computers,
  computer_space_memberships: computers.computer_space_memberships,
  storages: drive.storages,
  agents: agents.agents,
  messaging_agent_accounts: agents.messaging_agent_accounts,
  agent_memories: agents.agent_memories,
  threads: threads.threads,
  automations: agents.automations,
  thread_user_state: threads.thread_user_state,
  messages: threads.messages,
  streaming_messages: localOnly.streaming_messages,
  segments: threads.segments,
  streaming_segments: localOnly.streaming_segments,
  tool_calls: threads.tool_calls,
  drive_items: drive.drive_items,
  turn_changes: threads.turn_changes,
  turn_change_paths: threads.turn_change_paths,
  databases: drive.databases,
  settings: spaces.settings,
  secret_collections: drive.secret_collections,
  secret_environments: drive.secret_environments,
  secrets: drive.secrets,
  process_runs: apps.process_runs,
  files: threads.files,
  api_keys: spaces.api_keys,
  browser_profiles: browser.browser_profiles,
  browser_sessions: browser.browser_sessions,
  browser_windows: browser.browser_windows,
  browser_tabs: browser.browser_tabs,
  browser_tab_state_safe: localOnly.browser_tab_state_safe,
  browser_tab_state_secret: localOnly.browser_tab_state_secret,
  browser_history_urls: browser.browser_history_urls,
  browser_history_visits: browser.browser_history_visits,
  browser_downloads: browser.browser_downloads,
  browser_extensions: browser.browser_extensions,
  browser_extension_preferences: browser.browser_extension_preferences,
  browser_adblock_preferences: browser.browser_adblock_preferences,
  bookmarks: browser.bookmarks,
  terminal_sessions: computers.terminal_sessions,
  thread_subscriptions: threads.thread_subscriptions,
  skills: agents.skills,
  app_runtimes: apps.app_runtimes,
  app_domains: apps.app_domains,
  deploy_jobs: apps.deploy_jobs,
  live_sessions: computers.live_sessions,
  tool_policies: spaces.tool_policies,
  ai_limits: spaces.ai_limits,
  file_cache: localOnly.file_cache,
  fs_entries: localOnly.fs_entries,
  fs_dir_meta: localOnly.fs_dir_meta,
  git_cache: localOnly.git_cache,
  asset_render_cache: localOnly.asset_render_cache,
  unsent_entries: localOnly.unsent_entries,
  edited_texts: localOnly.edited_texts,
};

/**
 * A misspelt table name fails to compile wherever this type is asked for.
 */
export type TableName = keyof typeof SYNC_SCHEMA;

/**
 * The `id` is added here because the column lists do not name it, and it is the one field that
 * cannot be null. For `agents`, `name` becomes `string | null` and `enabled` becomes `number |
 * null`; flags are thus numbers to compare with 1 or 0, not booleans.
 */
type RowOf<Columns> = { id: string } & {
  /**
   * This needs the literal type "text" to survive in the definitions. A column whose type had
   * widened to `string` would fail the test and be taken for a number. `-readonly` lets callers
   * change the fields of a row even where the definition is constant.
   */
  -readonly [Name in keyof Columns]: (Columns[Name] extends "text" ? string : number) | null;
};

/** A row with the columns of its table. Where any table may be meant, it may have any column. */
export type Row<Table extends TableName> = TableName extends Table
  ? SqlRow
  : { [Name in Table]: RowOf<(typeof SYNC_SCHEMA)[Name]["columns"]> }[Table];
