/*
 * Reads the pages and visits of the browser history. Lists of pages come straight from
 * browser_history_urls, while visits are joined to their page through the shared visitsWithUrls.
 * The paged list, the list of a time range and the count share isListed, so countHistoryUrls gives
 * the total that selectHistoryUrlsPage pages through for the same space and search.
 */
import { foldLetters } from "../../fold-letters.ts";
import { isLike } from "./like.ts";
import {
  type Fragment,
  fragment,
  likeContains,
  type Maybe,
  type Query,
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

/** Pages that were last visited between two times. */
export function selectVisitedUrls(
  spaceId: Maybe,
  search: Maybe,
  from: number,
  to: number,
  limit: number,
): Query {
  // BETWEEN takes in both ends, so a page last visited exactly at `from` or `to` is listed.
  return sqlIfGiven`
    SELECT * FROM browser_history_urls
    WHERE space_id = ${spaceId} AND last_visit_time BETWEEN ${from} AND ${to} AND ${isListed(search)}
    ORDER BY last_visit_time DESC LIMIT ${limit}`;
}

export function countHistoryUrls(spaceId: Maybe, search?: Maybe): Query {
  return sqlIfGiven`
    SELECT COUNT(*) AS count FROM browser_history_urls
    WHERE space_id = ${spaceId} AND ${isListed(search)}`;
}

function isListed(search: Maybe): Fragment {
  const text = search?.trim();
  // A search that is null, undefined or blank asks for every page that isn't hidden.
  if (!text) return fragment`hidden = 0`;
  // Other words may stand between.
  const pattern = likeContains(foldLetters(text)).replace(/\s+/g, "%");
  // The parentheses matter: AND binds tighter than OR, so without them a match in the title would
  // also bring in hidden pages and, within the callers' conditions, those of other spaces.
  return fragment`hidden = 0 AND (${isLike(fragment`url`, pattern)} OR ${isLike(fragment`title`, pattern)})`;
}

/**
 * The empty search takes the blank branch of isListed, so only hidden pages are left out.
 */
export function selectRecentHistoryUrls(spaceId: Maybe, limit: number): Query {
  return selectHistoryUrlsPage(spaceId, "", limit);
}

export function selectMostVisitedUrls(spaceId: Maybe, limit: number): Query {
  return sqlIfGiven`
    SELECT * FROM browser_history_urls WHERE space_id = ${spaceId} AND hidden = 0
    ORDER BY visit_count DESC, last_visit_time DESC LIMIT ${limit}`;
}

/**
 * Finds a hidden page too, unlike the lists above.
 */
export function selectHistoryUrl(spaceId: Maybe, url: string): Query {
  return sqlIfGiven`
    SELECT * FROM browser_history_urls WHERE space_id = ${spaceId} AND url = ${url} LIMIT 1`;
}

/**
 * Gives at most one id, in no set order: enough to tell whether the month has a page, hidden ones
 * included.
 */
export function selectPageOfMonth(spaceId: Maybe, month: string): Query {
  return sqlIfGiven`
    SELECT id FROM browser_history_urls
    WHERE space_id = ${spaceId} AND month_bucket = ${month} LIMIT 1`;
}

/**
 * An inner join, so a visit whose page row is gone isn't returned. Both users add their own WHERE
 * and refer to the aliases v and u.
 */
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
