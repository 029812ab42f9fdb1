import type { QueryResult, SqlRow, SqlValue, SyncDatabase } from "../../../sync/engine.ts";
import type { Disposer } from "../stores/disposers.ts";
import { type Apply, keepSameRows, type OnRows, sameRows } from "./query.ts";

export interface LiveQuerySpec {
  sql: string;
  params: readonly SqlValue[];
  onRows: OnRows;
  apply: Apply;
}

/** One query on one engine: reads at once, then follows the tables that it reads. */
export class LiveQuery {
  private delivered: SqlRow[] | null = null;
  private hasRead = false;
  private isFirstResult = true;
  private stopListening: Disposer | null = null;
  private readonly aborter = new AbortController();

  constructor(
    readonly engine: SyncDatabase,
    private readonly spec: LiveQuerySpec,
  ) {
    void this.readFirst();
  }

  stop() {
    this.stopListening?.();
    this.aborter.abort();
  }

  private get isStopped(): boolean {
    return this.aborter.signal.aborted;
  }

  private async readFirst(): Promise<void> {
    const { engine, spec } = this;
    const rows = await engine.getAll(spec.sql, spec.params).catch(() => null);
    if (this.isStopped || this.hasRead) return;
    if (!rows) {
      // The engine may not be able to read yet: each change of its status is a reason to try again.
      this.stopListening ??= engine.registerListener({
        statusChanged: () => void this.readFirst(),
      });
      return;
    }
    this.hasRead = true;
    this.stopListening?.();
    this.deliver(rows);
    this.follow(rows);
  }

  private follow(known: SqlRow[]) {
    const { sql, params } = this.spec;
    const handler = { onResult: (result: QueryResult) => void this.onResult(result) };
    this.engine.watch(sql, params, handler, { signal: this.aborter.signal, known });
  }

  private async onResult({ rows }: QueryResult): Promise<void> {
    const isFirst = this.isFirstResult;
    this.isFirstResult = false;
    if (!isFirst || rows.length > 0 || !this.delivered?.length) return this.deliver(rows);
    // A watch can begin before the rows that the first read has found; they would blink.
    const { sql, params } = this.spec;
    this.deliver(await this.engine.getAll(sql, params).catch(() => rows));
  }

  private deliver(rows: SqlRow[]) {
    if (this.isStopped || (this.delivered && sameRows(this.delivered, rows))) return;
    const delivered = keepSameRows(this.delivered ?? [], rows);
    this.delivered = delivered;
    this.spec.apply(() => this.spec.onRows(delivered));
  }
}
