/*
 * Records visits in the browser history and picks the pages to suggest from it. A visit touches
 * two tables: the page row carries the running counts and latest time that selectSuggestedPages
 * filters by, and the visit row refers to the page by id. The statements of insertHistoryVisit
 * therefore depend on each other and must run in the order of the array.
 */
import { fragment, type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

/** The pages that somebody may mean who types an address: typed, often visited, or seen since then. */
export function selectSuggestedPages(spaceId: Maybe, since: number): Query {
  // The limit applies after sorting, so when more than 2000 pages qualify, those visited longest
  // ago drop out, even if they were typed often.
  return sqlIfGiven`
    SELECT url, title, favicon_url, typed_count, visit_count, last_visit_time
    FROM browser_history_urls
    WHERE space_id = ${spaceId} AND hidden = 0
      AND (typed_count > 0 OR visit_count >= 4 OR last_visit_time > ${since})
    ORDER BY last_visit_time DESC LIMIT 2000`;
}

export interface VisitRecord {
  spaceId: string;
  userId: string;
  url: string;
  title: string | null;
  faviconUrl: string | null;
  time: number;
  transition: string;
  browserTabId: string | null;
}

/** For one transaction: the page, which may be new, and the visit itself. */
export function insertHistoryVisit(visit: VisitRecord): Statement[] {
  const { spaceId, userId, url, title, faviconUrl, time, transition, browserTabId } = visit;
  // The same condition in all three statements, so that they agree on which row is the page.
  const isPage = fragment`space_id = ${spaceId} AND user_id = ${userId} AND url = ${url}`;
  const isTyped = transition === "typed";
  // The update must precede the insert. On a first visit it matches nothing and the insert starts
  // visit_count at 1; on the next it makes that 2 and the insert finds the row there. The other
  // way round, a new page would be counted twice. The visit comes last because it takes its
  // history_url_id from the page row, and without one it would insert nothing. A null title or
  // icon keeps the stored one.
  return [
    sql`
      UPDATE browser_history_urls SET
        visit_count = coalesce(visit_count, 0) + 1,
        typed_count = coalesce(typed_count, 0) + ${isTyped},
        title = coalesce(${title}, title), favicon_url = coalesce(${faviconUrl}, favicon_url),
        last_visit_time = ${time}, updated_at = ${time}
      WHERE ${isPage}`,
    sql`
      INSERT INTO browser_history_urls (id, space_id, user_id, url, title, favicon_url, visit_count,
        typed_count, last_visit_time, hidden, created_at, updated_at)
      SELECT ${crypto.randomUUID()}, ${spaceId}, ${userId}, ${url}, ${title}, ${faviconUrl}, 1,
        ${isTyped}, ${time}, 0, ${time}, ${time}
      WHERE NOT EXISTS (SELECT 1 FROM browser_history_urls WHERE ${isPage})`,
    sql`
      INSERT INTO browser_history_visits (id, history_url_id, visit_time, transition,
        browser_tab_id, space_id, user_id, created_at, updated_at)
      SELECT ${crypto.randomUUID()}, id, ${time}, ${transition}, ${browserTabId}, ${spaceId},
        ${userId}, ${time}, ${time}
      FROM browser_history_urls WHERE ${isPage} LIMIT 1`,
  ];
}

/** Some pages find their name late. */
export function updateHistoryLooks(
  visit: Pick<VisitRecord, "spaceId" | "userId" | "url" | "title" | "faviconUrl">,
): Statement {
  // Here a null title or icon overwrites the stored one, whereas insertHistoryVisit keeps it.
  // Counts and times stay, since this is no visit.
  const { spaceId, userId, url, title, faviconUrl } = visit;
  return sql`
    UPDATE browser_history_urls SET title = ${title}, favicon_url = ${faviconUrl}
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND url = ${url}`;
}

/**
 * Leaves the page row and its counts, which deleteHistoryUrl removes.
 */
export function deleteHistoryVisitsForUrl(historyUrlId: string): Statement {
  return sql`DELETE FROM browser_history_visits WHERE history_url_id = ${historyUrlId}`;
}

export function deleteHistoryUrl(historyUrlId: string): Statement {
  return sql`DELETE FROM browser_history_urls WHERE id = ${historyUrlId}`;
}
