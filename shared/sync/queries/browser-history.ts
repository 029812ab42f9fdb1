import {
  type Fragment,
  fragment,
  likeContains,
  type Maybe,
  type Query,
  type Statement,
  sql,
  sqlIfGiven,
} from "./sql.ts";

export function selectHistoryUrlsPage(
  spaceId: Maybe,
  search: Maybe,
  limit: number,
  offset = 0,
): Query {
  return sqlIfGiven`
    SELECT * FROM browser_history_urls WHERE space_id = ${spaceId} AND ${isListed(search)}
    ORDER BY last_visit_time DESC LIMIT ${limit} OFFSET ${offset}`;
}

export function countHistoryUrls(spaceId: Maybe, search?: Maybe): Query {
  return sqlIfGiven`
    SELECT COUNT(*) AS count FROM browser_history_urls
    WHERE space_id = ${spaceId} AND ${isListed(search)}`;
}

function isListed(search: Maybe): Fragment {
  const text = search?.trim();
  if (!text) return fragment`hidden = 0`;
  const pattern = likeContains(text);
  return fragment`hidden = 0 AND (url LIKE ${pattern} ESCAPE '\\' OR title LIKE ${pattern} ESCAPE '\\')`;
}

export function selectRecentHistoryUrls(spaceId: Maybe, limit: number): Query {
  return selectHistoryUrlsPage(spaceId, "", limit);
}

export function selectFrequentHistoryUrls(spaceId: Maybe, limit: number): Query {
  return sqlIfGiven`
    SELECT * FROM browser_history_urls WHERE space_id = ${spaceId} AND hidden = 0
    ORDER BY (typed_count * 2 + visit_count) DESC, last_visit_time DESC LIMIT ${limit}`;
}

export function selectHistoryUrl(spaceId: string, userId: string, url: string): Statement {
  return sql`
    SELECT * FROM browser_history_urls
    WHERE space_id = ${spaceId} AND user_id = ${userId} AND url = ${url} LIMIT 1`;
}

const visitsWithUrls = fragment`
  SELECT v.*, u.url, u.title, u.favicon_url
  FROM browser_history_visits v JOIN browser_history_urls u ON u.id = v.history_url_id`;

export function selectHistoryVisits(spaceId: Maybe): Query {
  return sqlIfGiven`
    ${visitsWithUrls} WHERE v.space_id = ${spaceId} AND u.hidden = 0 ORDER BY v.visit_time DESC`;
}

export function selectHistoryVisitsForUrl(historyUrlId: Maybe): Query {
  return sqlIfGiven`
    ${visitsWithUrls} WHERE v.history_url_id = ${historyUrlId} AND u.hidden = 0
    ORDER BY v.visit_time DESC`;
}

export function deleteHistoryVisit(visitId: string): Statement {
  return sql`DELETE FROM browser_history_visits WHERE id = ${visitId}`;
}

export function deleteHistoryVisitsForUrl(historyUrlId: string): Statement {
  return sql`DELETE FROM browser_history_visits WHERE history_url_id = ${historyUrlId}`;
}

export function deleteHistoryUrl(historyUrlId: string): Statement {
  return sql`DELETE FROM browser_history_urls WHERE id = ${historyUrlId}`;
}

/** Both ends belong to the range. */
export function deleteHistoryVisitsInRange(spaceId: string, start: number, end: number): Statement {
  return sql`
    DELETE FROM browser_history_visits
    WHERE space_id = ${spaceId} AND visit_time >= ${start} AND visit_time <= ${end}`;
}

export function deleteSpaceHistoryUrls(spaceId: string): Statement {
  return sql`DELETE FROM browser_history_urls WHERE space_id = ${spaceId}`;
}

export function deleteSpaceHistoryVisits(spaceId: string): Statement {
  return sql`DELETE FROM browser_history_visits WHERE space_id = ${spaceId}`;
}
