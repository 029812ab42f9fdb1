import type { SqlRow } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { insertSyncedRow } from "../../ground/db/synced-rows.ts";

/** Writes one row for each thing that is set, also when the next change comes before the first row has. */
export class SettingRows {
  /** What this page has inserted, by what it sets. */
  private readonly inserted = new Map<string, string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly table: "tool_policies" | "ai_limits",
  ) {}

  /** Changes the row of a thing; without one, `identity` and the changes are a new row. */
  async set(thing: string, rowId: string | undefined, changes: SqlRow, identity: SqlRow) {
    const { db, space } = this.runtime;
    const key = `${space.currentSpaceId}|${thing}`;
    const known = rowId ?? this.inserted.get(key);
    if (known) {
      // What this page has inserted may stand for something else by now, as a rule does with other conditions.
      const where = { id: known, ...(!rowId && identity) };
      const terms = Object.keys(where).map((column) => `${column} IS ?`);
      const values = Object.values(where);
      const { rowsAffected } = await db.update(this.table, changes, terms.join(" AND "), values);
      // Or somebody has deleted it.
      if (rowsAffected > 0) return;
    }
    const id = crypto.randomUUID();
    this.inserted.set(key, id);
    const row = { id, space_id: space.currentSpaceId, ...identity, ...changes };
    await insertSyncedRow(this.runtime, this.table, row);
  }
}
