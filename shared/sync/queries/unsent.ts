import { type Statement, sql } from "./sql.ts";

export interface UnsentRow {
  id: string;
  writtenAt: number;
  /** Empty once the entry has been removed. */
  json: string;
}

export function selectUnsentTimes(): Statement {
  return sql`SELECT id, written_at FROM unsent_entries`;
}

export function selectUnsentEntries(ids: readonly string[]): Statement {
  return sql`SELECT id, written_at, json FROM unsent_entries WHERE id IN (${ids})`;
}

/** An older state never replaces a newer one, whichever window writes last. */
export function upsertUnsentEntry({ id, writtenAt, json }: UnsentRow): Statement {
  return sql`
    INSERT INTO unsent_entries (id, written_at, json) VALUES (${id}, ${writtenAt}, ${json})
    ON CONFLICT (id) DO UPDATE SET written_at = excluded.written_at, json = excluded.json
    WHERE excluded.written_at > written_at`;
}

export function deleteUnsentEntries(ids: readonly string[]): Statement {
  return sql`DELETE FROM unsent_entries WHERE id IN (${ids})`;
}
