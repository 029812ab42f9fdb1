import { randomUUID } from "node:crypto";
import type { Row } from "#shared/sync/schema.ts";
import type { ImportedDownload } from "#shared/types/browser-import.ts";
import type { ImportParts, ImportPlace, ImportPlan } from "./import-plan.ts";

export function planDownloads(
  { clock, database, rows }: ImportParts,
  { computerId, spaceId, userId }: ImportPlace,
  downloads: ImportedDownload[],
): ImportPlan {
  const known = new Set(
    database
      .all(
        "SELECT url, started_at FROM browser_downloads WHERE space_id = ? AND user_id = ? AND computer_id = ?",
        [spaceId, userId, computerId],
      )
      .map(({ url, started_at }) => `${started_at} ${url}`),
  );
  const now = clock.now();
  const added = downloads
    .filter(({ startedAt, url }) => !known.has(`${startedAt} ${url}`))
    .map(
      (download): Partial<Row<"browser_downloads">> => ({
        id: randomUUID(),
        space_id: spaceId,
        user_id: userId,
        filename: download.filename,
        url: download.url,
        mime_type: download.mimeType,
        total_bytes: download.totalBytes,
        state: download.state,
        computer_id: computerId,
        computer_file_path: download.path,
        started_at: download.startedAt,
        completed_at: download.completedAt,
        created_at: now,
        updated_at: now,
      }),
    );
  const count = { imported: added.length, skipped: downloads.length - added.length };
  return { counts: { downloads: count }, store: () => rows.insertAll("browser_downloads", added) };
}
