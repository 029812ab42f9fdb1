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

/** So many are looked for at once. */
const portion = 20;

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

  /** Everybody waits while a large file goes, or many are looked for in all messages. */
  *removeExpired(): Generator<void> {
    const { clock, database } = this.parts;
    const until = clock.now() - keptForMs;
    database.run(
      `INSERT OR REPLACE INTO left_files SELECT space_id, path, 0 FROM thread_files
       WHERE space_id IN (SELECT id FROM spaces WHERE deleted_at < ?)`,
      [until],
    );
    const next = `SELECT space_id, path FROM left_files WHERE left_at < ? LIMIT ${portion}`;
    for (;;) {
      const left = database.all(next, [until]) as SqlRow[];
      if (left.length === 0) return;
      this.forgetUsed(left);
      for (const file of left) {
        yield;
        database.derivedTransaction(() => this.remove(file, until));
      }
    }
  }

  /** Another message names them by now. */
  private forgetUsed(left: SqlRow[]) {
    const files = JSON.stringify(left.map(({ space_id, path }) => [space_id, path]));
    // The number in a path is enough to tell it, and reads the same in any JSON.
    for (const [table, column] of holders) {
      this.parts.database.run(
        `WITH f AS MATERIALIZED (
           SELECT value ->> 0 AS space_id, value ->> 1 AS path FROM json_each(?)
           WHERE value ->> 0 IN (SELECT id FROM spaces WHERE deleted_at IS NULL))
         DELETE FROM left_files WHERE (space_id, path) IN (
           SELECT f.space_id, f.path FROM ${table} h CROSS JOIN f
           WHERE h.${column} IS NOT NULL AND f.space_id = h.space_id
             AND instr(h.${column}, substr(f.path, 1, instr(f.path, '-'))))`,
        [files],
      );
    }
  }

  /** Unless it has been in use again meanwhile. */
  private remove({ space_id, path }: SqlRow, until: number) {
    const { database } = this.parts;
    const file = [String(space_id), String(path)];
    const ofFile = "WHERE space_id = ? AND path = ?";
    const sql = `DELETE FROM left_files ${ofFile} AND left_at < ?`;
    const { changes } = database.run(sql, [...file, until]);
    if (changes > 0) database.run(`DELETE FROM thread_files ${ofFile}`, file);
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
