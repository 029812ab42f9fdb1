import type { QueryResult, SqlValue } from "#shared/sync/engine.ts";
import type { LocalFile } from "./local-file.ts";
import type { Surroundings } from "./surroundings.ts";

export interface LiveQuery {
  sql: string;
  params: readonly SqlValue[];
  /** Its window has read it at this `position`, and needs a result only when there is a newer one. */
  readAt?: number;
  onResult(result: QueryResult): void;
  onError(error: Error): void;
}

/** Reads each live query again when a table that it reads has changed. */
export class LiveQueries {
  /** Other work gets in between when many queries have to be read. */
  private static readonly sliceMs = 8;

  private readonly reads = new Map<LiveQuery, ReadonlySet<string>>();
  private readonly stale = new Set<LiveQuery>();
  /** Counts the transactions that have changed something. */
  position = 0;
  private readonly lastChanges = new Map<string, number>();
  private isScheduled = false;

  constructor(
    private readonly file: LocalFile,
    private readonly surroundings: Surroundings,
  ) {}

  add(query: LiveQuery) {
    this.reads.set(query, new Set());
    this.refresh([query]);
  }

  remove(query: LiveQuery) {
    this.reads.delete(query);
    this.stale.delete(query);
  }

  /** The queries that there are get no more results. */
  stop() {
    this.reads.clear();
    this.stale.clear();
  }

  noteChanges(tables: ReadonlySet<string>) {
    this.position++;
    for (const table of tables) this.lastChanges.set(table, this.position);
    const concerned: LiveQuery[] = [];
    for (const [query, reads] of this.reads) {
      // A query whose table was missing has no list of tables yet.
      const mayWorkNow = reads.size === 0 && tables.has("sqlite_schema");
      if (mayWorkNow || [...tables].some((table) => reads.has(table))) concerned.push(query);
    }
    this.refresh(concerned);
  }

  /** Reads them soon, after whoever has written got the answer. */
  private refresh(queries: LiveQuery[]) {
    for (const query of queries) this.stale.add(query);
    if (this.isScheduled || this.stale.size === 0) return;
    this.isScheduled = true;
    this.surroundings.soon(() => this.file.whenFree(() => this.readStale()));
  }

  private readStale() {
    this.isScheduled = false;
    const end = this.surroundings.now() + LiveQueries.sliceMs;
    for (const query of this.stale) {
      this.stale.delete(query);
      this.read(query);
      if (this.surroundings.now() > end) break;
    }
    this.refresh([]);
  }

  private read(query: LiveQuery) {
    try {
      const tables = this.file.reads(query.sql);
      this.reads.set(query, tables);
      const { readAt } = query;
      query.readAt = undefined;
      if (readAt !== undefined && !this.hasChangedSince(readAt, tables)) return;
      query.onResult(this.file.run(query.sql, query.params));
    } catch (error) {
      query.onError(error as Error);
    }
  }

  private hasChangedSince(position: number, tables: ReadonlySet<string>): boolean {
    return [...tables].some((table) => (this.lastChanges.get(table) ?? 0) > position);
  }
}
