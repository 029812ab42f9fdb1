import { appsInstalled, appsOwned, appsStoreListed } from "./definitions/apps.ts";
import { automations } from "./definitions/automations.ts";
import {
  browserHistoryUrlsByMonth,
  browserHistoryVisitsByWeek,
  browserHistoryVisitsForUrl,
} from "./definitions/browser-history.ts";
import {
  bookmarks,
  browserDownloads,
  driveIndex,
  driveItemById,
} from "./definitions/drive-and-browser.ts";
import { spaceData } from "./definitions/space-data.ts";
import {
  computerLiveState,
  computerRegistry,
  spaceInfo,
  userSettings,
  userSpacesStream,
} from "./definitions/spaces-and-user.ts";
import type { SyncStreamSpec } from "./definitions/stream.ts";
import {
  threadActivity,
  threadDetail,
  threadMeta,
  threadSidebarHeads,
  threadUserState,
} from "./definitions/threads.ts";
import { turnChangePathDetail } from "./definitions/turn-change-paths.ts";

/** How soon data is needed that is not always on the device. */
export type SyncIntent = "foreground" | "background";

export interface SyncScope {
  type: "space" | "user";
  id: string;
}

/** A kind of data that stores ask for by its id. */
export interface SyncDefinition {
  id: string;
  /** "auto": always on the device. "onDemand": while somebody asks for it, with parameters. */
  mode: "auto" | "onDemand";
  scope: { type: SyncScope["type"]; idParam: "space_id" | "user_id" };
  cache: { mode: "pinned" | "lru"; ttlSeconds?: number };
  params?: readonly string[];
  streams: readonly SyncStreamSpec[];
}

const threadTtlSeconds = 3600;

export const SYNC_DEFINITIONS: readonly SyncDefinition[] = [
  auto("spaceInfo", "user", spaceInfo),
  auto("userSpaces", "user", userSpacesStream),
  auto("computerRegistry", "user", computerRegistry),
  auto("computerLiveState", "user", computerLiveState),
  auto("userSettings", "user", userSettings),
  auto("driveIndex", "space", driveIndex),
  onDemand("driveItemById", ["id"], driveItemById),
  auto("bookmarksIndex", "space", bookmarks),
  auto("browserDownloadsRecent", "space", browserDownloads),
  auto("appsCatalog", "space", appsOwned, appsInstalled, appsStoreListed),
  auto("apiKeysIndex", "space", spaceData),
  auto("databasesIndex", "space", spaceData),
  auto("storagesIndex", "space", spaceData),
  auto("secretsIndex", "space", spaceData),
  auto("secretCollectionsIndex", "space", spaceData),
  auto("secretEnvironmentsIndex", "space", spaceData),
  auto("appRuntimesIndex", "space", spaceData),
  auto("deployJobsIndex", "space", spaceData),
  auto("appDomainsIndex", "space", spaceData),
  onDemand("browserHistoryUrlsByMonth", ["month_bucket"], browserHistoryUrlsByMonth),
  onDemand("browserHistoryVisitsByWeek", ["week_bucket"], browserHistoryVisitsByWeek),
  onDemand("historyVisitsForUrl", ["history_url_id"], browserHistoryVisitsForUrl),
  auto("automationsIndex", "space", automations),
  auto("threadIndex", "user", threadSidebarHeads),
  auto("threadUserState", "user", threadUserState),
  onDemand("threadMeta", ["thread_id"], threadMeta),
  onDemand("threadDetail", ["thread_id", "root_page"], threadDetail, threadTtlSeconds),
  onDemand("threadActivity", ["message_id", "activity_page"], threadActivity, threadTtlSeconds),
  onDemand("turnChangePathDetail", ["container_id"], turnChangePathDetail),
];

/** Everything that the service sends to local databases. Some definitions share a stream. */
export const SYNC_STREAMS: readonly SyncStreamSpec[] = [
  ...new Set(SYNC_DEFINITIONS.flatMap(({ streams }) => streams)),
];

const byId = new Map(SYNC_DEFINITIONS.map((definition) => [definition.id, definition]));

export function syncDefinitionById(id: string): SyncDefinition | undefined {
  return byId.get(id);
}

function auto(
  id: string,
  type: SyncScope["type"],
  ...streams: readonly SyncStreamSpec[]
): SyncDefinition {
  const scope = { type, idParam: `${type}_id` as const };
  return { id, mode: "auto", scope, cache: { mode: "pinned" }, streams };
}

function onDemand(
  id: string,
  params: readonly string[],
  stream: SyncStreamSpec,
  ttlSeconds?: number,
): SyncDefinition {
  return {
    id,
    mode: "onDemand",
    scope: { type: "space", idParam: "space_id" },
    cache: { mode: "lru", ttlSeconds },
    params,
    streams: [stream],
  };
}
