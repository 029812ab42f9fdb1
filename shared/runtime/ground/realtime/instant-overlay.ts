import { action, observable } from "mobx";
import type { RowChange, RowUpdate, RowValues } from "../../../types/realtime.ts";
import { EmptyModule } from "../stores/runtime-module.ts";
import { ExpiringMap } from "./expiring-map.ts";

/** By then sync has brought the row. */
const changeLifetimeMs = 30_000;
const deletionLifetimeMs = 300_000;

export interface OptimisticEdit {
  table: string;
  id: string;
  changes: RowValues;
  /** The same columns as they were. */
  prev: RowValues;
}

/**
 * What the page knows of rows before sync brings it: changes that the service has pushed, and edits that
 * are on their way there. All reads are observable.
 */
export class InstantOverlay extends EmptyModule {
  /** Counts the news by which deleted rows have come back. Who has left them out looks again then. */
  @observable accessor returnCount = 0;
  private readonly overrides = new ExpiringMap<RowUpdate>(changeLifetimeMs);
  private readonly inserted = new ExpiringMap<RowValues>(changeLifetimeMs);
  /** When this page learned of it. */
  private readonly deleted = new ExpiringMap<number>(deletionLifetimeMs);

  /** The value to show: that of the synced row, `fallback`, unless a newer one is known here. */
  get<Value>(
    table: string,
    id: string,
    column: string,
    fallback: Value,
    rowUpdatedAt: number,
  ): Value {
    const override = this.overrides.get(keyOf(table, id));
    const isNewer = override && rowUpdatedAt < override.updatedAt;
    return isNewer && column in override.changes ? (override.changes[column] as Value) : fallback;
  }

  /** The value that is known here, however new the synced row is. */
  getOverlay(table: string, id: string, column: string): unknown {
    return this.overrides.get(keyOf(table, id))?.changes[column];
  }

  isDeleted(table: string, id: string): boolean {
    return this.deletedAt(table, id) !== null;
  }

  deletedAt(table: string, id: string): number | null {
    return this.deleted.get(keyOf(table, id)) ?? null;
  }

  getInsertedRows(table: string): (RowValues & { id: string })[] {
    const prefix = keyOf(table, "");
    return [...this.inserted.entries()]
      .filter(([key]) => key.startsWith(prefix))
      .map(([key, row]) => ({ ...row, id: key.slice(prefix.length) }));
  }

  /** Takes the place of the row's last update, also for columns that only that one changed. */
  handleEvent(update: RowUpdate) {
    this.handleBatch([{ ...update, op: "update" }]);
  }

  @action handleBatch(ops: readonly RowChange[]) {
    const now = Date.now();
    let hasReturns = false;
    for (const change of ops) {
      const key = keyOf(change.table, change.id);
      if (change.op === "insert") {
        this.inserted.set(key, change.row, now);
        hasReturns = this.deleted.delete(key) || hasReturns;
      } else if (change.op === "delete") this.deleted.set(key, now, now);
      // An update without its changes would make every read of the row fail.
      else if (change.op === "update" && change.changes) this.overrides.set(key, change, now);
    }
    if (hasReturns) this.returnCount++;
  }

  /** Of what has come back while no news arrived, only sync tells. */
  @action forgetDeletions() {
    this.deleted.clear();
    this.returnCount++;
  }

  /** Shows an edit while `run` carries it out, and the old values when that fails. */
  async optimistic<Result>(edit: OptimisticEdit, run: () => Promise<Result>): Promise<Result> {
    const { table, id, changes, prev } = edit;
    this.handleEvent({ table, id, changes, updatedAt: Date.now() });
    try {
      return await run();
    } catch (error) {
      this.handleEvent({ table, id, changes: prev, updatedAt: Date.now() });
      throw error;
    }
  }

  @action clear() {
    this.overrides.clear();
    this.inserted.clear();
    this.deleted.clear();
  }
}

function keyOf(table: string, id: string): string {
  return `${table}:${id}`;
}
