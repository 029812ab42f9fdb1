import { openPoolFile } from "#platform/sync-engine/page/pool-file.ts";
import { prepareTables } from "#platform/sync-engine/tables.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";

// Runs in a worker: writes rows into an empty table as fast as SQLite takes them, without a sync engine.

self.onmessage = async ({ data: rows }: MessageEvent<SqlRow[]>) => {
  const { sqlite } = await openPoolFile(
    "plain-inserts",
    (empty) => prepareTables(empty, { bookmarks: SYNC_SCHEMA.bookmarks }),
    (error) => {
      throw error;
    },
  );
  const columns = Object.keys(rows[0] ?? {});
  const insert = `INSERT INTO bookmarks (${columns}) VALUES (${columns.map(() => "?")})`;
  const startedAt = performance.now();
  sqlite.run("BEGIN");
  for (const row of rows) sqlite.run(insert, Object.values(row));
  sqlite.run("COMMIT");
  self.postMessage(performance.now() - startedAt);
};
