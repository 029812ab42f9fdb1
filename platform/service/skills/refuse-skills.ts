import type { Context } from "hono";
import type { ServiceEnv } from "../env.ts";
import type { ServiceParts } from "../parts.ts";
import { forPeople } from "../spaces/require-member.ts";

/** An agent works with the tokens of its computers. By skills it could tell those of all members what to do. */
export function refuseSkillsToComputers(
  { files, skills, users }: Pick<ServiceParts, "files" | "skills" | "users">,
  c: Context<ServiceEnv>,
  changed: () => { containerId: string; path: string }[],
): void {
  if (users.byId(c.get("identity"))) return;
  const spaceId = c.req.param("spaceId") ?? "";
  for (const { containerId, path } of changed()) {
    const place = files.pathOf({ spaceId, containerId, computerId: null, path });
    if (place && skills.areAt(spaceId, place)) throw forPeople();
  }
}
