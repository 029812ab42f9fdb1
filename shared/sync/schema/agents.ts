/*
 * Defines the synced tables for agents and what belongs to them: messaging accounts, memories,
 * automations and skills. Each table gives its columns, then named lists of columns to look rows
 * up by, and `automations` also names a tracked column. Flags and times are integers, and rows
 * point to each other by plain text ids.
 */
import { integer, syncedTable, text } from "./table.ts";

/**
 * A row with `deleted_at` set still exists, so a reader must filter it out. `selectMainThread`
 * finds the space's assistant by `kind`.
 */
export const agents = syncedTable(
  {
    space_id: text,
    kind: text,
    name: text,
    avatar_url: text,
    avatar_config: text,
    description: text,
    instructions: text,
    model_id: text,
    skill_ids: text,
    app_installation_ids: text,
    computer_ids: text,
    browser_profile_ids: text,
    tool_names: text,
    enabled: integer,
    memory_access: text,
    context_revision: integer,
    deleted_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_space_name: ["space_id", "name"] },
);

export const messaging_agent_accounts = syncedTable(
  {
    space_id: text,
    installation_id: text,
    agent_id: text,
    provider: text,
    display_name: text,
    status: text,
    open_url: text,
    created_at: integer,
    updated_at: integer,
  },
  { by_agent: ["agent_id"] },
);

export const agent_memories = syncedTable(
  {
    space_id: text,
    agent_id: text,
    scope: text,
    user_id: text,
    key: text,
    content: text,
    revision: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_agent: ["agent_id"] },
);

/**
 * `enabled` is held apart from `paused_at` and `pause_kind`, so a reader has to look at both to
 * tell whether an automation is held up.
 */
export const automations = syncedTable(
  {
    space_id: text,
    user_id: text,
    name: text,
    schedule_kind: text,
    schedule: text,
    run_at: integer,
    schedule_timezone: text,
    enabled: integer,
    agent_id: text,
    thread_id: text,
    config: text,
    consecutive_failures: integer,
    paused_at: integer,
    pause_kind: text,
    last_run_at: integer,
    last_error: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_space: ["space_id"],
    by_enabled: ["enabled"],
    by_pause_kind: ["pause_kind"],
    by_thread: ["thread_id"],
    by_agent: ["agent_id"],
  },
  { trackedColumns: ["config"] },
);

/**
 * `container_drive_item_id` and `file_path` belong together: the skill queries return both, as a
 * path means little without its container.
 */
export const skills = syncedTable(
  {
    space_id: text,
    name: text,
    description: text,
    container_drive_item_id: text,
    file_path: text,
    enabled: integer,
    always_active: integer,
    sort_key: text,
    deleted_at: integer,
    cleanup_attempts: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_space: ["space_id"], by_enabled: ["enabled"] },
);
