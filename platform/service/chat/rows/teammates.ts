import { DEFAULT_AGENT_AVATAR } from "#shared/types/avatar.ts";
import type { ServiceParts } from "../../parts.ts";
import { mainThreadId } from "../../sync/derived-ids.ts";
import type { OwnedThread } from "./thread-rows.ts";

export interface TeammateProfile {
  name: string;
  description: string;
  instructions: string;
}

/** A custom agent, and the main thread with it of the user who has asked for it. False if the name is taken. */
export function writeTeammate(
  { clock, database, rows }: ServiceParts,
  { spaceId, userId }: OwnedThread,
  agentId: string,
  profile: TeammateProfile,
): boolean {
  if (rows.hasKnown("agents", agentId)) return true;
  const others = database.all("SELECT name FROM agents WHERE space_id = ?", [spaceId]);
  const wanted = profile.name.toLowerCase();
  if (others.some(({ name }) => String(name).toLowerCase() === wanted)) return false;
  const common = { space_id: spaceId, created_at: clock.now(), updated_at: clock.now() };
  database.transaction(() => {
    rows.write("agents", agentId, {
      ...common,
      ...profile,
      kind: "custom",
      avatar_config: JSON.stringify(DEFAULT_AGENT_AVATAR),
      enabled: 1,
      memory_access: "write",
      context_revision: 0,
    });
    rows.write("threads", mainThreadId(spaceId, userId, agentId), {
      ...common,
      title: profile.name,
      user_id: userId,
      agent_id: agentId,
      is_main: 1,
      mode: "ask",
      visibility: "private",
      sidebar_slot: 0,
    });
  });
  return true;
}
