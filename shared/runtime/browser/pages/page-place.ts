import { APP_ENV } from "../../../build-settings/build-settings.ts";
import { deterministicUuid } from "../../../sync/deterministic-uuid.ts";

/** Whose cookies a page has. */
export interface PagePlace {
  profileId: string;
  sessionId: string;
  partition: string;
  spaceId: string;
}

/**
 * A space has one profile on each device and for each of its users. It needs no row, so pages also open before the
 * device has joined the space.
 */
export function placeInSpace(actorId: string, deviceId: string, spaceId: string): PagePlace {
  const profileId = deterministicUuid(`${actorId} ${deviceId}`, `browser profile ${spaceId}`);
  return {
    profileId,
    sessionId: deterministicUuid(profileId, "browser session"),
    partition: `persist:tovane-${APP_ENV}-browser-profile-${profileId}`,
    spaceId,
  };
}

/** Shared by the tabs that such a page opens, and wiped with the last of them. */
export function incognitoPlace(spaceId: string): PagePlace {
  const id = crypto.randomUUID();
  return { profileId: id, sessionId: id, partition: `incognito-${id}`, spaceId };
}
