export type ColumnType = "text" | "integer" | "real";

export const text = "text";
export const integer = "integer";
export const real = "real";

type Columns = Record<string, ColumnType>;

/** A table of the local database. The sync engine adds the key column `id` to each. */
export interface TableDefinition<Defined extends Columns = Columns> {
  columns: Defined;
  /** The columns of each index by its name. */
  indexes: Record<string, readonly string[]>;
  /** On a device, an index named here holds only the rows that meet its SQL condition. */
  indexConditions?: Record<string, string>;
  /** An update that is queued for the service also tells what these columns held before. */
  trackedColumns?: readonly string[];
  /** SQL for the id of the row in which `NEW` lies. Operations that are queued for the service tell it too. */
  parentOfNew?: string;
  /** Rows stay on this device: sync neither fills the table nor uploads it. */
  localOnly: boolean;
}

type Indexes<Defined extends Columns> = Record<string, (keyof Defined & string)[]>;

export function syncedTable<const Defined extends Columns>(
  columns: Defined,
  indexes: Indexes<Defined> = {},
  more: Pick<TableDefinition, "indexConditions" | "trackedColumns" | "parentOfNew"> = {},
): TableDefinition<Defined> {
  return { columns, indexes, ...more, localOnly: false };
}

export function localOnlyTable<const Defined extends Columns>(
  columns: Defined,
  indexes: Indexes<Defined> = {},
): TableDefinition<Defined> {
  return { columns, indexes, localOnly: true };
}

/** A name of the schema in a statement: some columns are named by a keyword. */
export function quoted(name: string): string {
  return `"${name.replaceAll('"', '""')}"`;
}
