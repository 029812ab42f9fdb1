import { streamHeads as heads, type StreamHead } from "./definitions/heads.ts";
import { selectAutomations } from "./queries/agents.ts";
import {
  selectAppDomain,
  selectAppRuntimes,
  selectApps,
  selectDeployJobs,
} from "./queries/apps.ts";
import { selectBookmarks } from "./queries/bookmarks.ts";
import { selectBrowserDownloads } from "./queries/browser.ts";
import {
  selectHistoryUrlsPage,
  selectHistoryVisits,
  selectHistoryVisitsForUrl,
} from "./queries/browser-history.ts";
import { selectDriveItemById, selectDriveItems } from "./queries/drive.ts";
import { selectThreadWindowMessages } from "./queries/messages.ts";
import type { Query } from "./queries/sql.ts";
import { selectSidebarThreads, selectThreadById } from "./queries/threads.ts";
import { selectTurnChangePaths } from "./queries/turn-changes.ts";
import {
  selectApiKeys,
  selectDatabases,
  selectSecretCollections,
  selectSecretEnvironments,
  selectSecrets,
  selectStorages,
} from "./queries/vault.ts";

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
  /** Reads its rows from the local tables. Who needs more inputs than an id imports the builder. */
  localQuery?: LocalQuery;
  /** Some definitions share a stream. */
  streams: readonly StreamHead[];
}

type LocalQuery = (id: string, ...more: never[]) => Query;

const threadTtlSeconds = 3600;

export const SYNC_DEFINITIONS: readonly SyncDefinition[] = [
  auto("spaceInfo", "user", [heads.spaceInfo]),
  auto("userSpaces", "user", [heads.userSpacesStream]),
  auto("computerRegistry", "user", [heads.computerRegistry]),
  auto("computerLiveState", "user", [heads.computerLiveState]),
  auto("userSettings", "user", [heads.userSettings]),
  auto("driveIndex", "space", [heads.driveIndex], selectDriveItems),
  onDemand("driveItemById", ["id"], heads.driveItemById, selectDriveItemById),
  auto("bookmarksIndex", "space", [heads.bookmarks], selectBookmarks),
  auto("browserDownloadsRecent", "space", [heads.browserDownloads], selectBrowserDownloads),
  auto(
    "appsCatalog",
    "space",
    [heads.appsOwned, heads.appsInstalled, heads.appsStoreListed],
    selectApps,
  ),
  auto("apiKeysIndex", "space", [heads.spaceData], selectApiKeys),
  auto("databasesIndex", "space", [heads.spaceData], selectDatabases),
  auto("storagesIndex", "space", [heads.spaceData], selectStorages),
  auto("secretsIndex", "space", [heads.spaceData], selectSecrets),
  auto("secretCollectionsIndex", "space", [heads.spaceData], selectSecretCollections),
  auto("secretEnvironmentsIndex", "space", [heads.spaceData], selectSecretEnvironments),
  auto("appRuntimesIndex", "space", [heads.spaceData], selectAppRuntimes),
  auto("deployJobsIndex", "space", [heads.spaceData], selectDeployJobs),
  auto("appDomainsIndex", "space", [heads.spaceData], selectAppDomain),
  onDemand(
    "browserHistoryUrlsByMonth",
    ["month_bucket"],
    heads.browserHistoryUrlsByMonth,
    selectHistoryUrlsPage,
  ),
  onDemand(
    "browserHistoryVisitsByWeek",
    ["week_bucket"],
    heads.browserHistoryVisitsByWeek,
    selectHistoryVisits,
  ),
  onDemand(
    "historyVisitsForUrl",
    ["history_url_id"],
    heads.browserHistoryVisitsForUrl,
    selectHistoryVisitsForUrl,
  ),
  auto("automationsIndex", "space", [heads.automations], selectAutomations),
  auto("threadIndex", "user", [heads.threadSidebarHeads], selectSidebarThreads),
  auto("threadUserState", "user", [heads.threadUserState]),
  onDemand("threadMeta", ["thread_id"], heads.threadMeta, selectThreadById),
  threadPage(
    "threadDetail",
    ["thread_id", "root_page"],
    heads.threadDetail,
    selectThreadWindowMessages,
  ),
  threadPage("threadActivity", ["message_id", "activity_page"], heads.threadActivity),
  onDemand(
    "turnChangePathDetail",
    ["container_id"],
    heads.turnChangePathDetail,
    selectTurnChangePaths,
  ),
];

export function syncDefinitionById(id: string): SyncDefinition | undefined {
  return SYNC_DEFINITIONS.find((definition) => definition.id === id);
}

/** Of the definitions that share a stream, the last one. */
export function syncDefinitionByStream(name: string): SyncDefinition | undefined {
  return SYNC_DEFINITIONS.findLast(({ streams }) => streams.some((stream) => stream.name === name));
}

function auto(
  id: string,
  type: SyncScope["type"],
  streams: readonly StreamHead[],
  localQuery?: LocalQuery,
): SyncDefinition {
  const scope = { type, idParam: `${type}_id` as const };
  return { id, mode: "auto", scope, cache: { mode: "pinned" }, localQuery, streams };
}

function onDemand(
  id: string,
  params: readonly string[],
  stream: StreamHead,
  localQuery?: LocalQuery,
): SyncDefinition {
  const scope = { type: "space", idParam: "space_id" } as const;
  return {
    id,
    mode: "onDemand",
    scope,
    cache: { mode: "lru" },
    params,
    localQuery,
    streams: [stream],
  };
}

function threadPage(...definition: Parameters<typeof onDemand>): SyncDefinition {
  return {
    ...onDemand(...definition),
    cache: { mode: "lru", ttlSeconds: threadTtlSeconds },
  };
}
