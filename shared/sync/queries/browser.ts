import { type Maybe, type Query, type Statement, sql, sqlIfGiven } from "./sql.ts";

export function selectBrowserProfiles(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_profiles WHERE space_id = ${spaceId} ORDER BY created_at ASC`;
}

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

export function selectWindowTabIds(windowId: string): Statement {
  return sql`SELECT id FROM browser_tabs WHERE window_id = ${windowId}`;
}

/** The newest one on that computer. */
export function selectBuiltInBrowserSession(spaceId: string, computerId: string): Statement {
  return sql`
    SELECT bs.id, bs.profile_id
    FROM browser_sessions bs JOIN browser_profiles bp ON bp.id = bs.profile_id
    WHERE bp.space_id = ${spaceId} AND bp.provider = 'tovane' AND bp.provider_ref = ${spaceId}
      AND bs.computer_id = ${computerId}
    ORDER BY bs.started_at DESC LIMIT 1`;
}

export function selectBuiltInBrowserWindow(sessionId: string, providerWindowId: string): Statement {
  return sql`
    SELECT id FROM browser_windows
    WHERE session_id = ${sessionId} AND provider = 'tovane'
      AND provider_window_id = ${providerWindowId}
    LIMIT 1`;
}

export function selectBrowserDownloads(spaceId: Maybe): Query {
  return sqlIfGiven`
    SELECT * FROM browser_downloads WHERE space_id = ${spaceId} ORDER BY started_at DESC`;
}
