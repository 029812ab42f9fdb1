import type { RowBatch, StreamChanges } from "#shared/sync/protocol.ts";
import { quoted } from "#shared/sync/schema/table.ts";
import type { LocalFile } from "./local-file.ts";
import type { Schema } from "./tables.ts";

/**
 * Writes what the service sends into the local tables. A row with local changes keeps them: what comes
 * for it is put aside until the service has confirmed that its answer contains those changes.
 */
export class ServiceRows {
  constructor(
    private readonly file: LocalFile,
    private readonly schema: Schema,
  ) {}

  apply(changes: StreamChanges, round: number) {
    for (const batch of changes.puts) this.put(batch, changes.key, round);
    for (const { table, ids } of changes.removes) this.remove(changes.key, table, ids);
  }

  /** Takes out the rows that only these streams had selected, or only in their earlier rounds. */
  leaveBehind(streams: number[], beforeRound = Number.MAX_SAFE_INTEGER) {
    const { rows } = this.file.run(
      `DELETE FROM sync_selected WHERE stream IN (SELECT value FROM json_each(?)) AND round < ?
       RETURNING tbl, id`,
      [JSON.stringify(streams), beforeRound],
    );
    const idsByTable = new Map<string, string[]>();
    for (const { tbl, id } of rows) {
      const ids = idsByTable.get(tbl as string) ?? [];
      idsByTable.set(tbl as string, ids);
      ids.push(id as string);
    }
    for (const [table, ids] of idsByTable) this.dropUnselected(table, ids);
  }

  private put({ table, columns, rows }: RowBatch, stream: number, round: number) {
    const known = this.schema[table];
    if (!known || known.localOnly || rows.length === 0) return;
    const text = JSON.stringify(rows);
    const used = columns
      .map((name, index) => ({ name, value: `value ->> ${index}` }))
      .filter(({ name }) => name !== "id" && Object.hasOwn(known.columns, name));
    const names = used.map(({ name }) => name);

    this.file.run(
      `INSERT INTO sync_selected SELECT '${table}', value, ?2, ?3 FROM json_each(?1) WHERE true
       ON CONFLICT DO UPDATE SET round = excluded.round WHERE round < excluded.round`,
      [JSON.stringify(rows.map(([id]) => id)), stream, round],
    );
    if (this.hasUnconfirmed(table)) {
      const members = used.map(({ name, value }) => `'${name}', ${value}`).join(", ");
      // An UPDATE would read the whole batch for each row with local changes.
      this.file.run(
        `INSERT INTO sync_unconfirmed
         SELECT tbl, local.id, json_patch(coalesce(row, '{}'), json_object(${members})), last_id
         FROM jsonb_each(?) AS sent CROSS JOIN sync_unconfirmed AS local
         ON local.tbl = '${table}' AND local.id = sent.value ->> 0 WHERE true
         ON CONFLICT DO UPDATE SET row = excluded.row`,
        [text],
      );
    }
    this.file.run(
      `${upsert(table, names)}
       SELECT ${["value ->> 0", ...used.map(({ value }) => value)].join(", ")} FROM jsonb_each(?)
       WHERE NOT EXISTS (
         SELECT 1 FROM sync_unconfirmed WHERE tbl = '${table}' AND sync_unconfirmed.id = value ->> 0
       ) ${onConflict(table, names)}`,
      [text],
    );
  }

  private remove(stream: number, table: string, ids: string[]) {
    this.file.run(
      `DELETE FROM sync_selected
       WHERE tbl = ? AND id IN (SELECT value FROM json_each(?)) AND stream = ?`,
      [table, JSON.stringify(ids), stream],
    );
    this.dropUnselected(table, ids);
  }

  private dropUnselected(table: string, ids: string[]) {
    // A newer version of the program may have made it, and will go on with it.
    const { rows } = this.file.run("SELECT 1 FROM sqlite_schema WHERE name = ?", [table]);
    if (rows.length === 0) return;
    this.file.run(
      `DELETE FROM ${quoted(table)} WHERE id IN (SELECT value FROM json_each(?))
       AND ${isUnselected(table)} AND NOT EXISTS (
         SELECT 1 FROM sync_unconfirmed AS local WHERE tbl = '${table}' AND local.id = ${quoted(table)}.id
       )`,
      [JSON.stringify(ids)],
    );
  }

  /** Rows whose last local change the streams now contain become what the service holds. */
  confirm(clientId: number) {
    const { rows } = this.file.run("SELECT DISTINCT tbl FROM sync_unconfirmed WHERE last_id <= ?", [
      clientId,
    ]);
    for (const { tbl } of rows) {
      const table = tbl as string;
      const columns = Object.keys(this.schema[table]?.columns ?? {});
      const confirmed = `FROM sync_unconfirmed AS local WHERE last_id <= ? AND tbl = '${table}'`;
      this.file.run(
        `DELETE FROM ${quoted(table)} WHERE id IN (SELECT id ${confirmed}) AND ${isUnselected(table)}`,
        [clientId],
      );
      this.file.run(
        `${upsert(table, columns)}
         SELECT ${["id", ...columns.map((name) => `row ->> '${name}'`)].join(", ")} ${confirmed}
         AND EXISTS (SELECT 1 FROM sync_selected WHERE tbl = '${table}' AND sync_selected.id = local.id)
         ${onConflict(table, columns)}`,
        [clientId],
      );
      this.file.run(`DELETE ${confirmed}`, [clientId]);
    }
  }

  private hasUnconfirmed(table: string): boolean {
    const { rows } = this.file.run("SELECT 1 FROM sync_unconfirmed WHERE tbl = ? LIMIT 1", [table]);
    return rows.length > 0;
  }
}

const upsert = (table: string, columns: string[]) =>
  `INSERT INTO ${quoted(table)} (${["id", ...columns].map(quoted).join(", ")})`;

/** Leaves a row alone that holds the same already, so that no live query reads it again. */
function onConflict(table: string, columns: string[]): string {
  if (columns.length === 0) return "ON CONFLICT DO NOTHING";
  const set = columns.map((name) => `${quoted(name)} = excluded.${quoted(name)}`).join(", ");
  const differs = columns
    .map((name) => `${quoted(table)}.${quoted(name)} IS NOT excluded.${quoted(name)}`)
    .join(" OR ");
  return `ON CONFLICT (id) DO UPDATE SET ${set} WHERE ${differs}`;
}

const isUnselected = (table: string) =>
  `NOT EXISTS (SELECT 1 FROM sync_selected WHERE tbl = '${table}' AND sync_selected.id = ${quoted(table)}.id)`;
