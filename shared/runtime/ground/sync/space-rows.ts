import { action, computed, observableRef, when } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import type { Maybe, Query } from "../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";
import { watchUserRows } from "./watch-user-rows.ts";

const notRead: readonly never[] = [];
const firstReadLimitMs = 2000;

/** Rows of the open space that most starts never need: they are followed from their first reading on. */
export class SpaceRows<Row extends SqlRow = SqlRow> {
  @observableRef protected accessor delivered: readonly Row[] = notRead;
  private stop: Disposer | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly select: (spaceId: Maybe, userId: Maybe) => Query,
  ) {}

  close() {
    this.stop?.();
    this.stop = null;
  }

  get rows(): readonly Row[] {
    if (!this.stop) this.followSoon();
    return this.delivered;
  }

  get isRead(): boolean {
    return this.rows !== notRead;
  }

  @computed get names(): ReadonlyMap<string, string> {
    return namesById(this.rows);
  }

  /** Shows what will come of an action, until the database delivers the next rows. */
  @action change(change: (rows: readonly Row[]) => readonly Row[]) {
    this.delivered = change(this.rows);
  }

  /** For who reads only once, and would find nothing the first time. */
  async whenRead(): Promise<void> {
    await when(() => this.isRead, { timeout: firstReadLimitMs }).catch(() => {});
  }

  protected deliver(rows: readonly Row[]) {
    this.delivered = rows;
  }

  protected forget() {
    this.delivered = notRead;
  }

  /** Not at once: the reader may be a computed value, which must change nothing. */
  private followSoon() {
    const waiting = () => {};
    this.stop = waiting;
    queueMicrotask(() => {
      if (this.stop !== waiting) return;
      this.stop = watchUserRows(this.runtime, this.select, {
        onRows: (rows) => this.deliver(rows as readonly SqlRow[] as readonly Row[]),
        forget: () => this.forget(),
      });
    });
  }
}

export function namesById(rows: readonly SqlRow[], column = "name"): Map<string, string> {
  const named = rows.filter((row) => row[column]);
  return new Map(named.map((row) => [String(row.id), String(row[column])]));
}
