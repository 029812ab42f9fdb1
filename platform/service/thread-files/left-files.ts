import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { keptForMs } from "../conversation/rows/deleted-threads.ts";
import { parseJson } from "../parse-json.ts";
import type { ServiceParts } from "../parts.ts";
import type { RowWrite } from "../sync/synced-rows.ts";

/** Each run of an automation sends the files of its prompt anew. */
const holders = [
  ["messages", "files"],
  ["automations", "config"],
] as const;

/** The uploads of the space `?1` that the JSON `?2` names. */
const uploadsIn = `
  space_id = ?1 AND path IN (SELECT atom FROM json_tree(iif(json_valid(?2), ?2, '[]')) WHERE key = 'path')`;

/**
 * Removes what was sent with messages that are gone, and can't come back, and the pictures that the agent took for its
 * replies. Files that no message had stay: they may lie in a draft, or be a logo.
 */
export class LeftFiles {
  constructor(private readonly parts: Pick<ServiceParts, "clock" | "database" | "rows">) {
    parts.rows.onChange((write) => {
      if (write) this.follow(write);
    });
  }

  removeExpired(): void {
    const { clock, database } = this.parts;
    const until = [clock.now() - keptForMs];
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

  private follow({ table, before, after }: RowWrite) {
    if (before && after) return;
    // A message that no agent has seen may have gone back into its sender's box, with its files.
    if (table === "messages" && before && before.seen_at !== null) this.note(before, before.files);
    if (table !== "segments") return;
    const row = before ?? after;
    const pictures = row && picturesIn(String(row.content));
    if (!pictures) return;
    if (before) this.note(before, pictures);
    else this.forget(row, pictures);
  }

  private note({ space_id }: SqlRow, files: SqlValue | undefined) {
    if (!files) return;
    this.parts.database.run(
      `INSERT OR REPLACE INTO left_files SELECT space_id, path, ?3 FROM thread_files WHERE ${uploadsIn}`,
      [space_id ?? null, files, this.parts.clock.now()],
    );
  }

  /** For a reply that has come back with its thread. */
  private forget({ space_id }: SqlRow, files: string) {
    const sql = `DELETE FROM left_files WHERE ${uploadsIn}`;
    this.parts.database.run(sql, [space_id ?? null, files]);
  }
}

/** What a call of the agent has brought along, as JSON. */
function picturesIn(content: string): string | null {
  if (!content.includes('"files"')) return null;
  const { result } = Object(parseJson(content));
  return result?.files ? JSON.stringify(result.files) : null;
}
