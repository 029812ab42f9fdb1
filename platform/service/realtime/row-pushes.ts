import type { TableName } from "#shared/sync/schema.ts";
import { sentColumns } from "#shared/sync/streams.ts";
import type { RowChange } from "#shared/types/realtime.ts";
import type { ServiceParts } from "../parts.ts";
import { mayAccess } from "../sync/row-access.ts";
import { pickColumns, type RowWrite } from "../sync/synced-rows.ts";

/** A page takes in one event in one go. */
const changesPerEvent = 1_000;

/** The stream of a reply brings these before they are saved, some thousand at a time. */
const toldElsewhere: TableName = "segments";

/** By then every page has the row itself. */
const heldMs = 30_000;

/** Pushes what a transaction has done to synced rows as soon as it is saved, ahead of sync. */
export class RowPushes {
  /** Of the open transaction. A row that it writes several times changes once. */
  private readonly writes = new Map<string, RowWrite>();
  private readonly columns = new Map<TableName, string[]>();
  /** What was told of a row, and when; the newest come last. */
  private readonly told = new Map<string, { columns: readonly string[]; at: number }>();

  constructor(private readonly parts: ServiceParts) {
    parts.rows.onChange((write) => {
      if (!write || write.table === toldElsewhere || !parts.broadcasts.hasListeners) return;
      const key = `${write.table}:${write.id}`;
      this.writes.set(key, { ...write, before: (this.writes.get(key) ?? write).before });
    });
    parts.database.onRollback(() => this.writes.clear());
    parts.database.onCommit(() => this.push());
  }

  private push() {
    if (this.writes.size === 0) return;
    const news = [...this.writes.values()].flatMap((write) => {
      const change = this.changeOf(write);
      const row = write.after ?? write.before;
      return change && row ? [{ table: write.table, row, change }] : [];
    });
    this.writes.clear();

    for (const { identity, spaceId, send } of this.parts.broadcasts.listeners()) {
      const spaces = new Set([spaceId]);
      const ops = news
        .filter(({ row }) => (row.user_id ?? identity) === identity)
        .filter(({ table, row }) => mayAccess(table, row, { identity, spaces }))
        .map(({ change }) => change);
      for (let start = 0; start < ops.length; start += changesPerEvent) {
        send("db:changes", { ops: ops.slice(start, start + changesPerEvent) });
      }
    }
  }

  /** Null when nothing has changed that sync would send. */
  private changeOf({ table, id, before, after }: RowWrite): RowChange | null {
    const columns = this.columns.get(table) ?? [...sentColumns(table)];
    this.columns.set(table, columns);
    if (columns.length === 0) return null;
    if (!after) return { op: "delete", table, id };
    if (!before) return { op: "insert", table, id, row: pickColumns(after, columns) };

    const changed = columns.filter((column) => (after[column] ?? null) !== before[column]);
    if (changed.length === 0) return null;
    // With the row's own time, the pushed values give way exactly when the row arrives.
    const rowTime = changed.includes("updated_at") ? after.updated_at : null;
    const updatedAt = typeof rowTime === "number" ? rowTime : this.parts.clock.now();
    const changes = pickColumns(after, this.toldWith(`${table}:${id}`, changed));
    return { op: "update", table, id, changes, updatedAt };
  }

  /** In a page each push takes the place of the row's last one, so it tells again what that has told. */
  private toldWith(key: string, changed: readonly string[]): string[] {
    const now = this.parts.clock.now();
    for (const [oldest, { at }] of this.told) {
      if (now - at < heldMs) break;
      this.told.delete(oldest);
    }
    const columns = [...new Set([...(this.told.get(key)?.columns ?? []), ...changed])];
    this.told.delete(key);
    this.told.set(key, { columns, at: now });
    return columns;
  }
}
