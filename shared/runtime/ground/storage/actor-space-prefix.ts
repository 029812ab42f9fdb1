import type { ActiveSession } from "../../../types/active-session.ts";

/** Begins the storage keys of what a user or a computer keeps for one space. */
export function actorSpacePrefix(env: string, actor: ActiveSession, spaceId: string): string {
  if (!env) throw new Error("actorSpacePrefix requires a non-empty env");
  if (!spaceId) throw new Error("actorSpacePrefix requires a non-empty spaceId");
  if (actor.type === "user") {
    if (!actor.userId) throw new Error("actorSpacePrefix user actor requires userId");
    return `tovane:${env}:u:${actor.userId}:${spaceId}:`;
  }
  if (!actor.computerId) throw new Error("actorSpacePrefix computer actor requires computerId");
  return `tovane:${env}:c:${actor.computerId}:${spaceId}:`;
}
