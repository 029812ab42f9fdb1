/*
 * Gathers the stream definitions into one list and derives from their SQL which columns reach a
 * device. A stream takes effect as part of this list, so a new definition must be added to it.
 * `sentColumns` reads the same list, which keeps its answer in step with what the queries select.
 */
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
import type { TableName } from "./schema.ts";

/** Everything that the service sends to local databases. Pages leave this file and its SQL out. */
export const syncStreams: readonly SyncStreamSpec[] = [
  spaceInfo,
  userSpacesStream,
  computerRegistry,
  computerLiveState,
  userSettings,
  driveIndex,
  driveItemById,
  bookmarks,
  browserDownloads,
  appsOwned,
  appsInstalled,
  appsStoreListed,
  spaceData,
  browserHistoryUrlsByMonth,
  browserHistoryVisitsByWeek,
  browserHistoryVisitsForUrl,
  automations,
  threadSidebarHeads,
  threadUserState,
  threadMeta,
  threadDetail,
  threadActivity,
  turnChangePathDetail,
];

/** The columns of a table that some stream sends; the others never leave the service. */
export function sentColumns(table: TableName): Set<string> {
  // Query and policy belong together by position: `queries[1]` reads the table named in
  // `tablePolicies[1]`, so the two arrays must keep the same order. A query without a policy at
  // its place counts for no table. The set merges columns that several streams send, and is empty
  // for a table that none sends.
  return new Set(
    syncStreams.flatMap(({ tablePolicies, queries }) =>
      queries
        .filter((_, index) => tablePolicies[index]?.table === table)
        .flatMap(({ sql }) => columnsOf(table, sql)),
    ),
  );
}
