import { compareShallow, observable } from "mobx";

const none: readonly never[] = [];

export function groupRows<Row>(rows: readonly Row[], keyOf: (row: Row) => string) {
  const groups = new Map<string, Row[]>();
  for (const row of rows) {
    const key = keyOf(row);
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  return groups;
}

/** Rows by a key. Whoever reads a group hears of that group alone, and only when it differs. */
export class RowGroups<Row> {
  private readonly groups = observable.map<string, readonly Row[]>({}, { deep: false });

  constructor(private readonly keyOf: (row: Row) => string) {}

  get(key: string): readonly Row[] {
    return this.groups.get(key) ?? none;
  }

  /** Belongs in an action. Rows are compared by identity. */
  replace(rows: readonly Row[]) {
    const next = groupRows(rows, this.keyOf);
    for (const key of [...this.groups.keys()]) if (!next.has(key)) this.groups.delete(key);
    for (const [key, group] of next) {
      if (!compareShallow(group, this.groups.get(key))) this.groups.set(key, group);
    }
  }
}

/** The new rows, with the old object in place of each that has not changed. */
export function keepUnchanged<Row extends { id: string }>(
  previous: readonly Row[],
  next: readonly Row[],
): Row[] {
  const known = new Map(previous.map((row) => [row.id, row]));
  return next.map((row) => {
    const old = known.get(row.id);
    return old && compareShallow(old, row) ? old : row;
  });
}
