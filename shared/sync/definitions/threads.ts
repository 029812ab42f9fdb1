/*
 * Selects threads in two ways: a small sidebar set and the read state come unasked, while headers,
 * turn pages and activity come for the thread, page or message that a subscription names. Pages
 * are cut by integer division of an order column, with sizes from heads.ts, so a subscriber has to
 * number pages by the same rule. All queries keep to the caller's own rows in the caller's spaces.
 */
import type { TableName } from "../schema.ts";
import { ACTIVITY_PAGE_SIZE, ROOT_PAGE_SIZE, streamHeads } from "./heads.ts";
import {
  type StreamQuery,
  type SyncStreamSpec,
  selectOwn,
  syncSql,
  tablePolicy,
  USER_SPACES_CTE,
} from "./stream.ts";

/**
 * A top-level thread comes with a slot from 0 to 5; slot 6 or NULL leaves it out. A child thread
 * ignores the slot and comes only while its status is awaiting_action. The columns are listed, so
 * a column that is missing here arrives only with threadMeta.
 */
export const threadSidebarHeads: SyncStreamSpec = {
  ...streamHeads.threadSidebarHeads,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy(
      "threads",
      "firstOpen",
      "Only the bounded per-agent sidebar head stays on device, and what asks below it.",
    ),
  ],
  queries: [
    syncSql(`
      SELECT id, space_id, user_id, title, status, created_at, updated_at, last_message_at,
        automation_id, parent_thread_id, root_thread_id, visibility, oldest_turn_order,
        newest_turn_order, month_bucket, desired_stream, model_id, mode, is_main, agent_id,
        archived_at, sidebar_slot, messaging_provider, messaging_open_url, last_message_preview,
        last_message_role
      FROM threads
      WHERE space_id IN user_spaces AND user_id = auth.user_id()
        AND CASE WHEN parent_thread_id IS NULL THEN sidebar_slot >= 0 AND sidebar_slot <= 5
          ELSE status = 'awaiting_action' END`),
  ],
};

export const threadUserState: SyncStreamSpec = {
  ...streamHeads.threadUserState,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy("thread_user_state", "firstOpen", "Read state syncs for the signed-in user only."),
  ],
  queries: [selectOwn("thread_user_state")],
};

/**
 * Brings the whole row, also for a thread outside the sidebar slots. An id of another user's
 * thread simply selects nothing.
 */
export const threadMeta: SyncStreamSpec = {
  ...streamHeads.threadMeta,
  tablePolicies: [
    tablePolicy(
      "threads",
      "onDemand",
      "Open path ensures the thread header (bounds) is on device.",
    ),
  ],
  queries: [
    syncSql(`
      SELECT * FROM threads
      WHERE id = subscription.parameter('thread_id')
        AND space_id IN user_spaces AND user_id = auth.user_id()`),
  ],
};

/**
 * All five tables are cut by the same thread_id and root_page, so a message arrives along with its
 * files and changes. Segments that are not recent are left to threadActivity.
 */
export const threadDetail: SyncStreamSpec = {
  ...streamHeads.threadDetail,
  tablePolicies: [
    tablePolicy(
      "messages",
      "onDemand",
      "Thread bodies sync one root turn page at a time, newest on open.",
    ),
    tablePolicy(
      "segments",
      "onDemand",
      "Recent segments (is_recent = 1) for messages on the root turn page (type-agnostic, bounded by order).",
    ),
    tablePolicy("files", "onDemand", "Attachments belong to the messages of the page."),
    tablePolicy("turn_changes", "onDemand", "Changes belong to the turns of the page."),
    tablePolicy("turn_change_paths", "onDemand", "Changed paths belong to the turns of the page."),
  ],
  queries: [
    selectRootPage("messages"),
    syncSql(`${selectRootPage("segments").sql} AND segments.is_recent = 1`),
    selectRootPage("files"),
    selectRootPage("turn_changes"),
    selectRootPage("turn_change_paths"),
  ],
};

/**
 * Only segments are paged, and their order counts from 0: with a size of 50, say, orders 0 to 49
 * are page 0. Tool calls come whole with whichever page is asked for. The quotes keep order from
 * being read as the SQL keyword.
 */
export const threadActivity: SyncStreamSpec = {
  ...streamHeads.threadActivity,
  tablePolicies: [
    tablePolicy("segments", "onDemand", "Nested segment-order pages sync any type."),
    tablePolicy("tool_calls", "onDemand", "Tool calls belong to the message that is open."),
  ],
  queries: [
    syncSql(`
      ${selectOfMessage("segments").sql} AND (segments."order" / ${ACTIVITY_PAGE_SIZE})
        = CAST(subscription.parameter('activity_page') AS INTEGER)`),
    selectOfMessage("tool_calls"),
  ],
};

/**
 * Has to stay a function declaration: the specs above call it while the module loads, which works
 * only because declarations are hoisted.
 */
function selectRootPage(table: TableName): StreamQuery {
  // Turns count from 1, hence the subtraction: with a size of 10, say, turns 1 to 10 give page 0
  // and turn 11 gives (11 - 1) / 10 = 1.
  return syncSql(`
    SELECT ${table}.* FROM ${table}
    WHERE ${table}.user_id = auth.user_id() AND ${table}.space_id IN user_spaces
      AND ${table}.thread_id = subscription.parameter('thread_id')
      AND ((${table}.turn_order - 1) / ${ROOT_PAGE_SIZE})
        = CAST(subscription.parameter('root_page') AS INTEGER)`);
}

/**
 * Ends in conditions joined by AND, so that threadActivity can append its page; an OR added here
 * would need parentheses.
 */
function selectOfMessage(table: TableName): StreamQuery {
  return syncSql(`
    SELECT ${table}.* FROM ${table}
    WHERE ${table}.user_id = auth.user_id() AND ${table}.space_id IN user_spaces
      AND ${table}.message_id = subscription.parameter('message_id')`);
}
