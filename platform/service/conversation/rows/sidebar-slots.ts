import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../../parts.ts";

const newestSlots = 5;
/** Clients hold every listed thread, so an agent that is never read may not fill them. */
const keptThreads = 50;

const isUnread = `last_message_at > coalesce((SELECT max(last_read_at) FROM thread_user_state
  WHERE thread_id = threads.id AND user_id = threads.user_id), 0)`;

/**
 * Gives the threads that a user has with one agent their places in the sidebar: 0 for the main one, then
 * those with the newest messages. What has no message yet is numbered apart, and takes no place from them.
 * Others keep a place that they have: one that a client has pinned by 0, and the last one while they are
 * unread or wait for the user.
 */
export function assignSidebarSlots(
  { database, rows }: Pick<ServiceParts, "database" | "rows">,
  { user_id, space_id, agent_id }: SqlRow,
): void {
  const select = (rest: string) =>
    database.all(
      `SELECT id, sidebar_slot FROM threads
       WHERE user_id = ? AND space_id = ? AND agent_id IS ? AND parent_thread_id IS NULL AND ${rest}`,
      [user_id, space_id, agent_id].map((value) => (value ?? null) as string | null),
    ) as { id: string; sidebar_slot: number | null }[];
  const selectOthers = (rest: string) =>
    select(`is_main IS NOT 1 AND archived_at IS NULL AND ${rest}`);

  const fixed = [...select("is_main = 1"), ...selectOthers("sidebar_slot = 0")];
  const kept = selectOthers(`sidebar_slot > 0 AND (status = 'awaiting_action' OR ${isUnread})
    ORDER BY last_message_at DESC LIMIT ${keptThreads}`);
  const newest = ["last_message_at IS NOT NULL", "last_message_at IS NULL"].map((which) =>
    selectOthers(`sidebar_slot IS NOT 0 AND ${which}
      ORDER BY last_message_at DESC, created_at DESC, sidebar_slot LIMIT ${newestSlots}`),
  );
  const slots = new Map([
    ...kept.map(({ id }) => [id, newestSlots] as const),
    ...newest.flatMap((threads) => threads.map(({ id }, index) => [id, index + 1] as const)),
    ...fixed.map(({ id }) => [id, 0] as const),
  ]);
  const changeable = [...fixed, ...newest.flat(), ...select("sidebar_slot >= 0")];
  for (const { id, sidebar_slot } of new Map(changeable.map((row) => [row.id, row])).values()) {
    const slot = slots.get(id) ?? null;
    if (slot !== sidebar_slot) rows.write("threads", id, { sidebar_slot: slot });
  }
}
