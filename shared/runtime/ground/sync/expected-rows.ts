import { action, computed, observableRef, runInAction, when } from "mobx";
import type { SqlRow } from "../../../sync/engine.ts";
import type { Maybe, Query } from "../../../sync/queries/sql.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SpaceRows } from "./space-rows.ts";

/** By row id: the columns that change, or null for a row that goes. Columns with an `id` are a new row. */
export type RowChanges = ReadonlyMap<string, SqlRow | null>;

interface ExpectedChange {
  spaceId: string | null;
  changes: RowChanges;
}

/** By then sync has brought the change, or what somebody else has made of the row since. */
const newsTimeoutMs = 10_000;

/** Rows of the open space as its user has made them: a change shows at once, and until sync brings it. */
export class ExpectedRows {
  private readonly stored: SpaceRows;
  @observableRef private accessor expected: readonly ExpectedChange[] = [];

  constructor(
    private readonly runtime: AppRuntime,
    select: (spaceId: Maybe) => Query,
  ) {
    this.stored = new SpaceRows(runtime, select);
  }

  close() {
    this.stored.close();
  }

  get isRead(): boolean {
    return this.stored.isRead;
  }

  @computed get rows(): readonly SqlRow[] {
    const { currentSpaceId } = this.runtime.space;
    return this.expected
      .filter(({ spaceId }) => spaceId === currentSpaceId)
      .reduce((rows, { changes }) => changedRows(rows, changes), this.stored.rows);
  }

  /** Shows the changes while `send` has the service make them. When that fails, all is as before. */
  async during<Result>(
    changes: RowChanges,
    send: () => Promise<Result>,
    spaceId = this.runtime.space.currentSpaceId,
  ): Promise<Result> {
    const expected = { spaceId, changes };
    const forget = action(() => {
      this.expected = this.expected.filter((other) => other !== expected);
    });
    runInAction(() => {
      this.expected = [...this.expected, expected];
    });
    try {
      const result = await send();
      // They end in their order: a row that goes before it has come would show once more.
      const isStored = () => this.expected[0] === expected && this.hasStored(changes);
      when(isStored, forget, { timeout: newsTimeoutMs, onError: forget });
      return result;
    } catch (error) {
      forget();
      throw error;
    }
  }

  /** Shows what the service has done already, in the space that was open when it was asked. */
  show(changes: RowChanges, spaceId: string | null) {
    void this.during(changes, async () => {}, spaceId);
  }

  /** Rows may come that are older than the last change. */
  private hasStored(changes: RowChanges): boolean {
    return [...changes].every(([id, columns]) => {
      const row = this.storedById.get(id);
      if (!row || !columns) return !row && !columns;
      return columns.id || Object.keys(columns).every((name) => row[name] === columns[name]);
    });
  }

  @computed private get storedById(): ReadonlyMap<string, SqlRow> {
    return new Map(this.stored.rows.map((row) => [String(row.id), row]));
  }
}

function changedRows(rows: readonly SqlRow[], changes: RowChanges): readonly SqlRow[] {
  const known = new Set(rows.map(({ id }) => id));
  const added = [...changes.values()].filter((columns) => columns?.id && !known.has(columns.id));
  return [...added, ...rows.map((row) => withChange(row, changes.get(String(row.id))))].filter(
    (row) => row !== null,
  );
}

function withChange(row: SqlRow, columns: SqlRow | null | undefined): SqlRow | null {
  return columns ? { ...row, ...columns } : columns === null ? null : row;
}

export function withoutRows(rows: readonly { id: string }[]): RowChanges {
  return new Map(rows.map(({ id }) => [id, null]));
}
