import { deterministicUuid } from "./deterministic-uuid.ts";

/** A space has one browser profile on each device and for each of its users, and that one session. */
export function browserProfileIds(actorId: string, deviceId: string, spaceId: string) {
  const profileId = deterministicUuid(`${actorId} ${deviceId}`, `browser profile ${spaceId}`);
  return { profileId, sessionId: deterministicUuid(profileId, "browser session") };
}
