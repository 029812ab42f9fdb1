import type { SqlRow } from "#shared/sync/engine.ts";
import { KEPT_FOR_MS } from "../conversation/rows/deleted-threads.ts";
import type { ServiceParts } from "../parts.ts";

/** Each run of an automation sends the files of its prompt anew. */
const holders = [
  ["messages", "files"],
  ["automations", "config"],
] as const;

/**
 * Removes what was sent with messages that are gone, and can't come back. Files that no message had stay: they may
 * lie in a draft, or be a logo.
 */
export class LeftFiles {
  constructor(private readonly parts: Pick<ServiceParts, "clock" | "database" | "rows">) {
    parts.rows.onChange((write) => {
      if (write?.table === "messages" && write.before && !write.after) this.note(write.before);
    });
  }

  removeExpired(): void {
    const { clock, database } = this.parts;
    const until = [clock.now() - KEPT_FOR_MS];
    database.transaction(() => {
      const ofSpaces = "space_id IN (SELECT id FROM spaces WHERE deleted_at < ?)";
      database.run(`DELETE FROM thread_files WHERE ${ofSpaces}`, until);
      if (database.all("SELECT 1 FROM left_files WHERE left_at < ? LIMIT 1", until).length === 0)
        return;
      // The time in a path is enough to tell it, and reads the same in any JSON.
      for (const [table, column] of holders) {
        database.run(
          `DELETE FROM left_files WHERE left_at < ?1 AND (space_id, path) IN (
             SELECT f.space_id, f.path FROM ${table} h CROSS JOIN left_files f
             WHERE h.${column} IS NOT NULL AND f.left_at < ?1 AND f.space_id = h.space_id
               AND instr(h.${column}, substr(f.path, 1, instr(f.path, '-'))))`,
          until,
        );
      }
      database.run(
        `DELETE FROM thread_files
         WHERE (space_id, path) IN (SELECT space_id, path FROM left_files WHERE left_at < ?)`,
        until,
      );
      database.run("DELETE FROM left_files WHERE left_at < ?", until);
    });
  }

  /** One that no agent has seen may have gone back into its sender's box, with its files. */
  private note({ space_id, files, seen_at }: SqlRow) {
    if (!files || seen_at === null) return;
    this.parts.database.run(
      `INSERT OR REPLACE INTO left_files
       SELECT space_id, path, ?1 FROM thread_files WHERE space_id = ?2 AND path IN (
         SELECT atom FROM json_tree(iif(json_valid(?3), ?3, '[]')) WHERE key = 'path')`,
      [this.parts.clock.now(), space_id ?? null, files],
    );
  }
}
