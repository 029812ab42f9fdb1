import type { SqlRow } from "#shared/sync/engine.ts";
import { noneOfThem } from "#shared/types/agent-access.ts";
import { parseJson } from "../../parse-json.ts";
import type { ServiceParts } from "../../parts.ts";
import type { UserMessage } from "../rows/message-rows.ts";
import type { OwnedThread } from "../rows/thread-rows.ts";

/** What the agent of a thread may use: what its page names, or all of the space where it names nothing. */
export function accessOf(parts: ServiceParts, { spaceId, threadId }: OwnedThread) {
  const { cloudComputers, rows } = parts;
  const agent = rows.read("agents", rows.read("threads", threadId)?.agent_id);
  // A list of computers is a lock, which holds also when they are gone. Skills are chosen to help.
  const isThere = (id: unknown) =>
    id === noneOfThem || rows.read("skills", String(id))?.deleted_at === null;
  const skills = idsIn(agent?.skill_ids).filter(isThere);
  const computers = idsIn(agent?.computer_ids);
  return {
    /** The rules of the house hold for all. */
    hasSkill: ({ always_active, id }: SqlRow) =>
      always_active === 1 || skills.length === 0 || skills.includes(id),
    /** The space's own computer is always there: commands and apps run on it. */
    hasComputer: (id: unknown) =>
      computers.length === 0 || computers.includes(id) || id === cloudComputers.find(spaceId),
  };
}

/** Whether its tool "browser" is there: the desktop program is open on a device that it may use. */
export function hasBrowser(parts: ServiceParts, message: UserMessage): boolean {
  return parts.agentBrowsers.isThereFor({ ...message, ...accessOf(parts, message) });
}

function idsIn(list: unknown): unknown[] {
  const ids = parseJson(String(list));
  return Array.isArray(ids) ? ids : [];
}
