import type { SqlRow } from "#shared/sync/engine.ts";
import type { ServiceParts } from "../../parts.ts";

const otherSlots = 5;

/**
 * Gives the threads that a user has with one agent their places in the sidebar: 0 for the main one, then
 * those with the newest messages. One without a message counts from when it was made.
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

  const mains = select("is_main = 1");
  const others = select(`is_main IS NOT 1 AND archived_at IS NULL
    ORDER BY coalesce(last_message_at, created_at) DESC, sidebar_slot LIMIT ${otherSlots}`);
  const slots = new Map([
    ...mains.map(({ id }) => [id, 0] as const),
    ...others.map(({ id }, index) => [id, index + 1] as const),
  ]);
  for (const { id, sidebar_slot } of [...mains, ...others, ...select("sidebar_slot >= 0")]) {
    const slot = slots.get(id) ?? null;
    if (slot !== sidebar_slot) rows.write("threads", id, { sidebar_slot: slot });
  }
}
