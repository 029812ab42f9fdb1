import { streamHeads } from "./heads.ts";
import {
  type SyncStreamSpec,
  selectOfSpaces,
  syncSql,
  tablePolicy,
  USER_SPACES_CTE,
} from "./stream.ts";

const catalogPolicy = tablePolicy(
  "apps",
  "firstOpen",
  "Owned + installed app catalog must render immediately in Drive + Apps.",
);

export const appsOwned: SyncStreamSpec = {
  ...streamHeads.appsOwned,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [catalogPolicy],
  queries: [selectOfSpaces("apps")],
};

export const appsInstalled: SyncStreamSpec = {
  ...streamHeads.appsInstalled,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [catalogPolicy],
  queries: [
    syncSql("SELECT * FROM apps WHERE installed_space_ids && (SELECT space_id FROM user_spaces)"),
  ],
};

export const appsStoreListed: SyncStreamSpec = {
  ...streamHeads.appsStoreListed,
  autoSubscribe: true,
  with: [USER_SPACES_CTE],
  tablePolicies: [
    tablePolicy(
      "apps",
      "firstOpen",
      "Store-listed apps sync with the catalog so Discover never waits on an on-demand slice.",
    ),
  ],
  queries: [syncSql("SELECT * FROM apps WHERE is_listed_in_store = true")],
};
