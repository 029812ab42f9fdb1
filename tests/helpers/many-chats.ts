import type { TestUser } from "#platform/service/sync/testing.ts";
import { agentMainThreadId } from "#shared/sync/deterministic-uuid.ts";

/** Its main thread and five others. */
const listedPerAgent = 6;

/** Fills the user's list with "Chat 1", "Chat 2" …, newest first, and makes the teammates that this takes. */
export async function uploadChats(user: TestUser, count: number): Promise<string[]> {
  const { spaceId: space_id, userId: user_id } = user;
  const put = (table: string, id: string, data: object) => ({
    op: "PUT" as const,
    table,
    id,
    data: { space_id, ...data },
  });
  const ops = [];
  const ids: string[] = [];
  let agent_id = "";
  for (let index = 0; index < count; index++) {
    const title = `Chat ${index + 1}`;
    const sidebar_slot = index % listedPerAgent;
    const time = Date.now() - (index + 1) * 3_600_000;
    const times = { created_at: time, updated_at: time };
    let id: string = crypto.randomUUID();
    if (sidebar_slot === 0) {
      agent_id = crypto.randomUUID();
      id = await agentMainThreadId(space_id, user_id, agent_id);
      const texts = { name: title, description: "Helps", instructions: "Help." };
      ops.push(put("agents", agent_id, { kind: "custom", enabled: 1, ...texts, ...times }));
    }
    const is_main = Number(sidebar_slot === 0);
    ops.push(put("threads", id, { user_id, agent_id, title, is_main, sidebar_slot, ...times }));
    ids.push(id);
  }
  const answer = await user.upload(ops);
  if (!answer.ok) throw new Error(JSON.stringify(answer));
  return ids;
}
