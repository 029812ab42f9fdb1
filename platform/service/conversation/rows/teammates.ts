import { takesWork } from "#shared/schedules/automation-state.ts";
import { DEFAULT_AGENT_AVATAR } from "#shared/types/avatar.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { ensureMainThread } from "./main-thread.ts";
import type { OwnedThread } from "./thread-rows.ts";

export interface TeammateProfile {
  name: string;
  description: string;
  instructions: string;
}

/** Refuses work that an agent gives to another one which is switched off. */
export function refuseIdle(
  { rows }: Pick<ServiceParts, "rows">,
  threadId: string,
  senderAgentId: unknown,
): void {
  const agent = rows.read("agents", rows.read("threads", threadId)?.agent_id);
  if (takesWork(agent) || agent?.id === senderAgentId) return;
  throw new Refusal(409, `The agent "${agent?.name}" is switched off.`);
}

/** A custom agent, and the main thread with it of the user who has asked for it. False if the name is taken. */
export function writeTeammate(
  parts: ServiceParts,
  { spaceId, userId }: OwnedThread,
  agentId: string,
  profile: TeammateProfile,
): boolean {
  const { clock, database, rows } = parts;
  if (rows.hasKnown("agents", agentId)) return true;
  const others = database.all("SELECT name FROM agents WHERE space_id = ?", [spaceId]);
  const wanted = profile.name.toLowerCase();
  if (others.some(({ name }) => String(name).toLowerCase() === wanted)) return false;
  database.transaction(() => {
    rows.write("agents", agentId, {
      ...profile,
      space_id: spaceId,
      kind: "custom",
      avatar_config: JSON.stringify(DEFAULT_AGENT_AVATAR),
      enabled: 1,
      memory_access: "write",
      context_revision: 0,
      created_at: clock.now(),
      updated_at: clock.now(),
    });
    ensureMainThread(parts, { spaceId, userId }, agentId);
  });
  return true;
}
