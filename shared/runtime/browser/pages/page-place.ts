import { APP_ENV } from "../../../build-settings/build-settings.ts";
import { browserProfileIds } from "../../../sync/browser-profile-id.ts";

/** Whose cookies a page has. */
export interface PagePlace {
  profileId: string;
  sessionId: string;
  partition: string;
  spaceId: string;
}

/** It needs no row, so pages also open before the device has joined the space. */
export function placeInSpace(actorId: string, deviceId: string, spaceId: string): PagePlace {
  const ids = browserProfileIds(actorId, deviceId, spaceId);
  const partition = `persist:tovane-${APP_ENV}-browser-profile-${ids.profileId}`;
  return { ...ids, partition, spaceId };
}

/** Shared by the tabs that such a page opens, and wiped with the last of them. */
export function incognitoPlace(spaceId: string): PagePlace {
  const id = crypto.randomUUID();
  return { profileId: id, sessionId: id, partition: `incognito-${id}`, spaceId };
}
