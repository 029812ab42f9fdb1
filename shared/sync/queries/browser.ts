/*
 * Reads the state of the browser in a space: profiles, sessions, windows, tabs and downloads. Each
 * query stands alone and filters by the space only, so tabs and windows of ended sessions aren't
 * left out here.
 */
import { type Maybe, type Query, sqlIfGiven } from "./sql.ts";

export function selectBrowserProfiles(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_profiles WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}

/**
 * A session counts as open while ended_at is null. Several may be open at once; the newest comes
 * first.
 */
export function selectOpenBrowserSessions(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_sessions WHERE space_id = ${spaceId} AND ended_at IS NULL
    ORDER BY created_at DESC`;
}

export function selectBrowserWindows(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_windows WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}

export function selectBrowserTabs(spaceId: Maybe): Query {
  return sqlIfGiven`SELECT * FROM browser_tabs WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}

export function selectBrowserDownloads(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_downloads WHERE space_id = ${spaceId} ORDER BY started_at DESC`;
}
