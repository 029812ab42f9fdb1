/*
 * Finds the main thread of a user with an agent in a space and answers its id. A missing one is
 * written, and an archived one is taken back. One that is in use is left as it is.
 */
import type { ServiceParts } from "../../parts.ts";
import { mainThreadId } from "../../sync/derived-ids.ts";
import type { OwnedThread } from "./thread-rows.ts";

/** The main conversation of a user with an agent, which is made or taken from the archive if need be. */
export function ensureMainThread(
  { clock, database, rows }: Pick<ServiceParts, "clock" | "database" | "rows">,
  { spaceId, userId }: Omit<OwnedThread, "threadId">,
  agentId: string,
): string {
  const [main] = database.all(
    `SELECT id, archived_at FROM threads
     WHERE space_id = ? AND user_id = ? AND agent_id = ? AND is_main = 1 LIMIT 1`,
    [spaceId, userId, agentId],
  );
  // A stored thread keeps the id it has. Otherwise the id is derived from space, user and agent.
  const threadId = main ? String(main.id) : mainThreadId(spaceId, userId, agentId);
  const shown = { sidebar_slot: 0, updated_at: clock.now() };
  if (!main) {
    // If the agent has no row, the thread is still made, without a title or a model.
    const { model_id = null, name = null } = rows.read("agents", agentId) ?? {};
    rows.write("threads", threadId, {
      ...shown,
      space_id: spaceId,
      title: name,
      user_id: userId,
      agent_id: agentId,
      is_main: 1,
      model_id,
      mode: "ask",
      visibility: "private",
      created_at: clock.now(),
    });
  } else if (main.archived_at !== null) {
    rows.write("threads", threadId, { ...shown, archived_at: null });
  }
  return threadId;
}
