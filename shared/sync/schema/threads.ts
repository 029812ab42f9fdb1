/*
 * Declares the synced tables for conversations: threads hold messages, messages hold segments, and
 * tool calls, file changes, files and subscriptions hang on these by id. Many rows repeat
 * `thread_id`, `space_id` and `user_id` from their parents, so they can be picked by one of these
 * without a join. The price is that whoever writes a row must fill the copies in agreement with
 * the parent. The composite indexes put the columns compared for equality first and the one to
 * sort by last.
 */
import { integer, real, syncedTable, text } from "./table.ts";

/**
 * In `by_sidebar_slot` the slot comes last, so the threads of one user under one parent are read
 * in slot order without sorting. `by_main` does the same for one value of `is_main`.
 */
export const threads = syncedTable(
  {
    title: text,
    space_id: text,
    user_id: text,
    agent_id: text,
    automation_id: text,
    parent_thread_id: text,
    root_thread_id: text,
    last_message_at: integer,
    last_message_preview: text,
    last_message_role: text,
    month_bucket: text,
    oldest_turn_order: integer,
    newest_turn_order: integer,
    model_id: text,
    rolling_summary: text,
    status: text,
    desired_stream: text,
    error_text: text,
    summary_up_to_message_id: text,
    task_plan: text,
    plan_container_drive_item_id: text,
    plan_file_path: text,
    file_undo_message_id: text,
    file_undo_change_ids: text,
    mode: text,
    visibility: text,
    is_main: integer,
    archived_at: integer,
    messaging_provider: text,
    messaging_open_url: text,
    sidebar_slot: integer,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_plan_file: ["space_id", "plan_container_drive_item_id", "plan_file_path"],
    by_sidebar_slot: ["space_id", "user_id", "parent_thread_id", "sidebar_slot"],
    by_main: ["space_id", "user_id", "is_main", "sidebar_slot"],
    by_parent: ["parent_thread_id"],
    by_root: ["root_thread_id"],
  },
);

/**
 * The write catalogue gives this table no scope keys, so rows are matched by `id`.
 * `by_thread_user` finds the row of a pair but does not keep the pair unique: a writer must use
 * the id that exists already.
 */
export const thread_user_state = syncedTable(
  {
    thread_id: text,
    space_id: text,
    user_id: text,
    last_read_at: integer,
    created_at: integer,
    updated_at: integer,
  },
  { by_thread_user: ["thread_id", "user_id"], by_space_user: ["space_id", "user_id"] },
);

/**
 * The two indexes read one thread in two orders, by `global_message_order` or by `turn_order`;
 * neither number is of use without the `thread_id` before it.
 */
export const messages = syncedTable(
  {
    thread_id: text,
    space_id: text,
    user_id: text,
    role: text,
    sender_agent_id: text,
    model_id: text,
    config: text,
    files: text,
    agent_context_snapshot: text,
    sender_computer_id: text,
    created_at: integer,
    global_message_order: integer,
    turn_order: integer,
    reply_to_message_id: text,
    segment_count: integer,
    links: text,
    duration_ms: integer,
    turn_outcome: text,
    finished_at: integer,
    messaging_context: text,
    seen_at: integer,
    send_status: text,
  },
  { by_thread: ["thread_id", "global_message_order"], by_thread_turn: ["thread_id", "turn_order"] },
);

/** A call whose content is no JSON is passed over; `json_extract` would fail the whole statement. */
export const isAutomationCallSql = `type = 'tool_call'
  AND CASE WHEN json_valid(content) THEN json_extract(content, '$.name') END = 'automation'`;

/**
 * On a device `by_thread_type` holds only calls named "automation". Content such as `{broken`
 * makes the CASE give NULL, the comparison is then not true, and the row stays out of the index
 * without an error. SQLite uses such an index only when the statement has the same condition, so a
 * query for these rows should contain `isAutomationCallSql` itself; a search by `thread_id` and
 * `type` alone cannot use it.
 */
export const segments = syncedTable(
  {
    message_id: text,
    thread_id: text,
    space_id: text,
    user_id: text,
    type: text,
    content: text,
    order: integer,
    turn_order: integer,
    is_recent: integer,
    created_at: integer,
  },
  { by_message: ["message_id", "order"], by_thread_type: ["thread_id", "type"] },
  // These are looked for after every change of a segment, and are few among a long thread's calls.
  { indexConditions: { by_thread_type: isAutomationCallSql } },
);

/**
 * It has no entry in the write catalogue, so a device reads these rows but has no admitted way to
 * upload a change of one.
 */
export const tool_calls = syncedTable(
  {
    external_id: text,
    segment_id: text,
    message_id: text,
    thread_id: text,
    space_id: text,
    user_id: text,
    name: text,
    status: text,
    error_text: text,
    input: text,
    result: text,
    metadata: text,
    started_at: integer,
    completed_at: integer,
    duration_ms: integer,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_segment: ["segment_id"],
    by_thread: ["thread_id"],
    by_space: ["space_id"],
    by_external: ["external_id"],
  },
);

/**
 * Only PATCH is admitted from a device: it may change a row that exists, but neither create nor
 * delete one.
 */
export const turn_changes = syncedTable(
  {
    thread_id: text,
    space_id: text,
    user_id: text,
    message_id: text,
    turn_order: integer,
    type: text,
    change_id: text,
    computer_id: text,
    item_count: integer,
    revision: integer,
    manifest_hash: text,
    status: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_thread: ["thread_id"],
    by_space: ["space_id"],
    by_message: ["message_id"],
    by_change: ["change_id"],
    by_status: ["status"],
  },
);

/**
 * `change_id`, `computer_id` and `turn_change_status` repeat what the `turn_changes` row holds, so
 * a change of status there has to reach these rows too. `by_path` is needed beside
 * `by_container_path`, which cannot serve a search by path without the container.
 */
export const turn_change_paths = syncedTable(
  {
    turn_change_id: text,
    thread_id: text,
    space_id: text,
    user_id: text,
    message_id: text,
    turn_order: integer,
    type: text,
    path: text,
    destination_path: text,
    kind: text,
    status: text,
    change_id: text,
    turn_change_status: text,
    computer_id: text,
    container_id: text,
    created_at: integer,
    updated_at: integer,
  },
  {
    by_turn_change: ["turn_change_id"],
    by_thread: ["thread_id"],
    by_space: ["space_id"],
    by_message: ["message_id"],
    by_path: ["path"],
    by_container_path: ["container_id", "path"],
    by_status: ["status"],
  },
);

export const files = syncedTable(
  {
    path: text,
    content_type: text,
    size: real,
    thread_id: text,
    message_id: text,
    turn_order: integer,
    space_id: text,
    user_id: text,
    deleted_at: integer,
    cleanup_attempts: integer,
    created_at: integer,
  },
  { by_thread: ["thread_id"], by_message: ["message_id"], by_path: ["path"] },
);

export const thread_subscriptions = syncedTable(
  {
    thread_id: text,
    space_id: text,
    user_id: text,
    event: text,
    target_id: text,
    label: text,
    created_at: integer,
    updated_at: integer,
  },
  { by_thread: ["thread_id"], by_space: ["space_id"] },
);
