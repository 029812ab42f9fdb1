import { streamHeads } from "./heads.ts";
import {
  type SyncStreamSpec,
  selectOfSpaces,
  selectOwn,
  syncSql,
  tablePolicy,
  USER_SPACES_CTE,
} from "./stream.ts";

export const driveIndex: SyncStreamSpec = {
  ...streamHeads.driveIndex,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [tablePolicy("drive_items", "firstOpen", "The drive tree is needed on open.")],
  queries: [selectOfSpaces("drive_items")],
};

export const driveItemById: SyncStreamSpec = {
  ...streamHeads.driveItemById,
  tablePolicies: [
    tablePolicy("drive_items", "onDemand", "Open path downloads one drive item by id."),
  ],
  queries: [
    syncSql(`
      SELECT * FROM drive_items
      WHERE id = subscription.parameter('id') AND space_id IN user_spaces`),
  ],
};

export const bookmarks: SyncStreamSpec = {
  ...streamHeads.bookmarks,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [tablePolicy("bookmarks", "firstOpen", "The bookmarks bar is needed on open.")],
  queries: [selectOwn("bookmarks")],
};

export const browserDownloads: SyncStreamSpec = {
  ...streamHeads.browserDownloads,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy(
      "browser_downloads",
      "recent",
      "Downloads are useful only as bounded recent history.",
      { retentionDays: 30 },
    ),
  ],
  queries: [selectOwn("browser_downloads")],
};
