import { parseJson } from "../../parse-json.ts";
import type { ServiceParts } from "../../parts.ts";
import type { OwnedThread } from "../rows/thread-rows.ts";

/** What the agent of a thread may use: what its page names, or all of the space where it names nothing. */
export function accessOf(parts: ServiceParts, { spaceId, threadId }: OwnedThread) {
  const { cloudComputers, rows } = parts;
  const agent = rows.read("agents", String(rows.read("threads", threadId)?.agent_id));
  const skills = named(agent?.skill_ids);
  const computers = named(agent?.computer_ids);
  return {
    hasSkill: (id: unknown) => !skills || skills.has(id),
    /** The space's own computer is always there: commands and apps run on it. */
    hasComputer: (id: unknown) =>
      !computers || computers.has(id) || id === cloudComputers.find(spaceId),
  };
}

function named(list: unknown): Set<unknown> | null {
  const ids = parseJson(String(list));
  return Array.isArray(ids) && ids.length > 0 ? new Set(ids) : null;
}
