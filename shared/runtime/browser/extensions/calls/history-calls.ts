import {
  selectHistoryUrl,
  selectMostVisitedUrls,
  selectVisitedUrls,
} from "../../../../sync/queries/browser-history.ts";
import type { Query } from "../../../../sync/queries/sql.ts";
import type { HistoryRow } from "../../history/visited-pages.ts";
import type { ChromeApiContext, ChromeCalls } from "./chrome-call.ts";

const foundPages = 100;
const topSites = 10;

/** Of the space in which the extension runs. */
export const historyCalls: ChromeCalls = {
  "history.search": async ({ text, maxResults, startTime, endTime }, context) => {
    const limit = Number(maxResults) || foundPages;
    const rows = await read(context, (spaceId) =>
      selectVisitedUrls(
        spaceId,
        String(text ?? ""),
        numberOf(startTime) ?? 0,
        numberOf(endTime) ?? Number.MAX_SAFE_INTEGER,
        limit,
      ),
    );
    return rows.map((row) => ({
      url: row.url,
      title: row.title ?? "",
      visitCount: row.visit_count,
      lastVisitTime: row.last_visit_time,
    }));
  },

  "history.addUrl": ({ url }, { runtime }) =>
    runtime.browserHistory.recordVisit({ url: String(url), transition: "link" }),

  "history.deleteUrl": async ({ url }, context) => {
    const [page] = await read(context, (spaceId) => selectHistoryUrl(spaceId, String(url)));
    if (page) await context.runtime.browserHistory.deleteUrl(page.id);
  },

  "history.deleteRange": ({ startTime, endTime }, { runtime }) =>
    runtime.browserHistory.clearHistory(numberOf(startTime), numberOf(endTime)),

  "history.deleteAll": (_, { runtime }) => runtime.browserHistory.clearHistory(),

  "topSites.get": async (_, context) => {
    const rows = await read(context, (spaceId) => selectMostVisitedUrls(spaceId, topSites));
    return rows.map(({ url, title }) => ({ url, title: title || url }));
  },
};

async function read(
  { runtime }: ChromeApiContext,
  select: (spaceId: string | null) => Query,
): Promise<HistoryRow[]> {
  const [sql, values] = select(runtime.space.currentSpaceId);
  return sql ? ((await runtime.db.getAll(sql, values)) as HistoryRow[]) : [];
}

const numberOf = (time: unknown) => (typeof time === "number" ? Math.round(time) : undefined);
