/*
 * Builds the statements for the table asset_render_cache. To trim it, a caller can pass the ids
 * from selectSurplusAssets to deleteAssetRenderCacheEntries, which accepts an empty list as well.
 */
import { type Maybe, type Statement, sql } from "./sql.ts";

export interface AssetRenderCacheEntry {
  id: string;
  kind: string;
  url: Maybe;
  status: string;
  localUri: Maybe;
  contentType: Maybe;
  renderFailed: boolean;
  lastSeenAt: number;
}

export function selectAssetRenderCache(): Statement {
  return sql`
    SELECT id, kind, url, status, local_uri, content_type, render_failed, last_seen_at
    FROM asset_render_cache`;
}

/**
 * Replaces the whole row of the same id, so the entry must be complete: a url given as null wipes
 * the one stored before.
 */
export function upsertAssetRenderCacheEntry(entry: AssetRenderCacheEntry): Statement {
  const { id, kind, url, status, localUri, contentType, renderFailed, lastSeenAt } = entry;
  return sql`
    INSERT OR REPLACE INTO asset_render_cache
      (id, kind, url, status, local_uri, content_type, render_failed, last_seen_at)
    VALUES (${id}, ${kind}, ${url}, ${status}, ${localUri}, ${contentType}, ${renderFailed},
      ${lastSeenAt})`;
}

/** Can be run without ids too, and then changes nothing. */
export function deleteAssetRenderCacheEntries(ids: readonly string[]): Statement {
  if (ids.length === 0) return sql`SELECT 1 WHERE 0`;
  return sql`DELETE FROM asset_render_cache WHERE id IN (${ids})`;
}

/** All but those seen last. */
export function selectSurplusAssets(kept: number): Statement {
  // SQLite takes OFFSET only after a LIMIT, and -1 sets no bound. With 130 rows and 100 kept, the
  // 30 seen longest ago come back. The id settles ties, so equal times give the same choice each
  // time.
  return sql`
    SELECT id FROM asset_render_cache ORDER BY last_seen_at DESC, id LIMIT -1 OFFSET ${kept}`;
}
