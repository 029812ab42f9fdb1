import { streamHeads } from "./heads.ts";
import { type SyncStreamSpec, selectOwn, syncSql, tablePolicy } from "./stream.ts";

const visitsPolicy = tablePolicy(
  "browser_history_visits",
  "recent",
  "Retained visit rows power the History page, paginated on demand by week or by URL.",
  { retentionDays: 90 },
);

export const browserHistoryUrlsByMonth: SyncStreamSpec = {
  ...streamHeads.browserHistoryUrlsByMonth,
  tablePolicies: [
    tablePolicy("browser_history_urls", "firstOpen", "The newest month is needed on open."),
  ],
  queries: [
    syncSql(`
      ${selectOwn("browser_history_urls").sql}
      AND month_bucket = subscription.parameter('month_bucket')`),
  ],
};

export const browserHistoryVisitsByWeek: SyncStreamSpec = {
  ...streamHeads.browserHistoryVisitsByWeek,
  tablePolicies: [visitsPolicy],
  queries: [
    syncSql(`
      ${selectOwn("browser_history_visits").sql}
      AND week_bucket = subscription.parameter('week_bucket')`),
  ],
};

export const browserHistoryVisitsForUrl: SyncStreamSpec = {
  ...streamHeads.browserHistoryVisitsForUrl,
  tablePolicies: [visitsPolicy],
  queries: [
    syncSql(`
      SELECT * FROM browser_history_visits
      WHERE user_id = auth.user_id() AND space_id IN user_spaces
        AND history_url_id = subscription.parameter('history_url_id')`),
  ],
};
