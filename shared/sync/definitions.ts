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
import { columnsOf, type SyncStreamSpec } from "./definitions/stream.ts";
import {
  threadActivity,
  threadDetail,
  threadMeta,
  threadSidebarHeads,
  threadUserState,
} from "./definitions/threads.ts";
import { turnChangePathDetail } from "./definitions/turn-change-paths.ts";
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
import type { TableName } from "./schema.ts";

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
  streams: readonly SyncStreamSpec[];
}

type LocalQuery = (id: string, ...more: never[]) => Query;

const threadTtlSeconds = 3600;

export const SYNC_DEFINITIONS: readonly SyncDefinition[] = [
  auto("spaceInfo", "user", [spaceInfo]),
  auto("userSpaces", "user", [userSpacesStream]),
  auto("computerRegistry", "user", [computerRegistry]),
  auto("computerLiveState", "user", [computerLiveState]),
  auto("userSettings", "user", [userSettings]),
  auto("driveIndex", "space", [driveIndex], selectDriveItems),
  onDemand("driveItemById", ["id"], driveItemById, selectDriveItemById),
  auto("bookmarksIndex", "space", [bookmarks], selectBookmarks),
  auto("browserDownloadsRecent", "space", [browserDownloads], selectBrowserDownloads),
  auto("appsCatalog", "space", [appsOwned, appsInstalled, appsStoreListed], selectApps),
  auto("apiKeysIndex", "space", [spaceData], selectApiKeys),
  auto("databasesIndex", "space", [spaceData], selectDatabases),
  auto("storagesIndex", "space", [spaceData], selectStorages),
  auto("secretsIndex", "space", [spaceData], selectSecrets),
  auto("secretCollectionsIndex", "space", [spaceData], selectSecretCollections),
  auto("secretEnvironmentsIndex", "space", [spaceData], selectSecretEnvironments),
  auto("appRuntimesIndex", "space", [spaceData], selectAppRuntimes),
  auto("deployJobsIndex", "space", [spaceData], selectDeployJobs),
  auto("appDomainsIndex", "space", [spaceData], selectAppDomain),
  onDemand(
    "browserHistoryUrlsByMonth",
    ["month_bucket"],
    browserHistoryUrlsByMonth,
    selectHistoryUrlsPage,
  ),
  onDemand(
    "browserHistoryVisitsByWeek",
    ["week_bucket"],
    browserHistoryVisitsByWeek,
    selectHistoryVisits,
  ),
  onDemand(
    "historyVisitsForUrl",
    ["history_url_id"],
    browserHistoryVisitsForUrl,
    selectHistoryVisitsForUrl,
  ),
  auto("automationsIndex", "space", [automations], selectAutomations),
  auto("threadIndex", "user", [threadSidebarHeads], selectSidebarThreads),
  auto("threadUserState", "user", [threadUserState]),
  onDemand("threadMeta", ["thread_id"], threadMeta, selectThreadById),
  threadPage("threadDetail", ["thread_id", "root_page"], threadDetail, selectThreadWindowMessages),
  threadPage("threadActivity", ["message_id", "activity_page"], threadActivity),
  onDemand("turnChangePathDetail", ["container_id"], turnChangePathDetail, selectTurnChangePaths),
];

/** Everything that the service sends to local databases. Some definitions share a stream. */
export const SYNC_STREAMS: readonly SyncStreamSpec[] = [
  ...new Set(SYNC_DEFINITIONS.flatMap(({ streams }) => streams)),
];

export function syncDefinitionById(id: string): SyncDefinition | undefined {
  return SYNC_DEFINITIONS.find((definition) => definition.id === id);
}

/** Of the definitions that share a stream, the last one. */
export function syncDefinitionByStream(name: string): SyncDefinition | undefined {
  return SYNC_DEFINITIONS.findLast(({ streams }) => streams.some((stream) => stream.name === name));
}

/** The columns of a table that some stream sends; the others never leave the service. */
export function sentColumns(table: TableName): Set<string> {
  return new Set(
    SYNC_STREAMS.flatMap(({ tablePolicies, queries }) =>
      queries
        .filter((_, index) => tablePolicies[index]?.table === table)
        .flatMap(({ sql }) => columnsOf(table, sql)),
    ),
  );
}

function auto(
  id: string,
  type: SyncScope["type"],
  streams: readonly SyncStreamSpec[],
  localQuery?: LocalQuery,
): SyncDefinition {
  const scope = { type, idParam: `${type}_id` as const };
  return { id, mode: "auto", scope, cache: { mode: "pinned" }, localQuery, streams };
}

function onDemand(
  id: string,
  params: readonly string[],
  stream: SyncStreamSpec,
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
