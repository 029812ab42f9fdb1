/*
 * Picks the columns of a thread row that an open thread needs and gives each a fixed form, so that
 * readers meet null or a default instead of a missing column.
 */
import type { StreamIntent, ThreadStatus } from "../../../../types/chat.ts";

/** What an open thread keeps of its row. */
export type ThreadRow = ReturnType<typeof toThreadRow>;

export function toThreadRow(row: Record<string, unknown>) {
  // The types are asserted without a check. Only a missing value becomes null; an empty string
  // stays as it is.
  const text = (column: string) => (row[column] ?? null) as string | null;
  const time = (column: string) => (row[column] ?? null) as number | null;
  // `status` and `desired_stream` use `||`, so an empty string gets the default as well. `is_main`
  // accepts both 1 and true, and anything else is false.
  return {
    title: text("title"),
    created_at: time("created_at"),
    last_message_at: time("last_message_at"),
    last_message_role: text("last_message_role"),
    rolling_summary: text("rolling_summary"),
    parent_thread_id: text("parent_thread_id"),
    status: (row.status || "idle") as ThreadStatus,
    desired_stream: (row.desired_stream || "stopped") as StreamIntent,
    error_text: text("error_text"),
    model_id: text("model_id"),
    /** As it is stored; read it through `normalizeThreadMode`. */
    mode: text("mode"),
    task_plan: text("task_plan"),
    plan_container_drive_item_id: text("plan_container_drive_item_id"),
    plan_file_path: text("plan_file_path"),
    file_undo_message_id: text("file_undo_message_id"),
    file_undo_change_ids: text("file_undo_change_ids"),
    visibility: text("visibility"),
    agent_id: text("agent_id"),
    is_main: row.is_main === 1 || row.is_main === true,
    messaging_provider: text("messaging_provider"),
    messaging_open_url: text("messaging_open_url"),
  };
}
