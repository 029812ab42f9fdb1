import { compareShallow, computed } from "mobx";
import { grouped } from "../../../grouped.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import { narrowed } from "../../ground/stores/narrowed.ts";

const none: readonly never[] = [];

/** Rows by the value of one column, each group in their order. Who reads a group hears only of changes in it. */
export class GroupedRows<Row extends SqlRow> {
  constructor(
    private readonly read: () => readonly Row[],
    private readonly column: keyof Row & string,
  ) {}

  of(key: string): readonly Row[] {
    return narrowed(() => this.groups.get(key) ?? none, compareShallow);
  }

  @computed private get groups(): ReadonlyMap<string, readonly Row[]> {
    return grouped(this.read(), (row) => String(row[this.column]));
  }
}
