import type { SqlRow } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA, type TableName } from "#shared/sync/schema.ts";
import { syncStreams } from "#shared/sync/streams.ts";
import type { Caller } from "./callers.ts";

/** Who may see and write the rows of a table. */
interface RowAccess {
  /** Names the space that a row lies in; a list when it lies in several. */
  spaceColumn: "id" | "space_id" | "space_ids" | null;
  /** Each row belongs to one user alone. */
  isPersonal: boolean;
}

const personalTables = new Set(
  syncStreams.flatMap(({ tablePolicies, queries }) =>
    tablePolicies
      .filter((_, index) => queries[index]?.sql.includes("user_id = auth.user_id()"))
      .map(({ table }) => table),
  ),
);

export function mayAccess(
  table: TableName,
  row: SqlRow,
  { identity, spaces }: Pick<Caller, "identity" | "spaces">,
): boolean {
  const { spaceColumn, isPersonal } = accessOf(table);
  if (isPersonal && row.user_id !== identity) return false;
  if (!spaceColumn) return true;
  const value = row[spaceColumn];
  if (spaceColumn !== "space_ids") return spaces.has(value as string);
  return typeof value === "string" && [...spaces].some((id) => value.includes(`"${id}"`));
}

/** Whether all members of a space have the rows of a table in common. */
export function isShared(table: TableName): boolean {
  return !accessOf(table).isPersonal;
}

/** The same rule as a stream's condition. The plus signs keep SQLite from finding rows by it. */
export function accessCondition(table: TableName): string {
  const { spaceColumn, isPersonal } = accessOf(table);
  const conditions = isPersonal ? [`+${table}.user_id = auth.user_id()`] : [];
  if (spaceColumn === "space_ids") {
    conditions.push("space_ids && (SELECT space_id FROM user_spaces)");
  } else if (spaceColumn) {
    conditions.push(`+${table}.${spaceColumn} IN user_spaces`);
  }
  return conditions.join(" AND ");
}

function accessOf(table: TableName): RowAccess {
  const isPersonal = personalTables.has(table);
  if (table === "spaces") return { spaceColumn: "id", isPersonal };
  if (table === "computers") return { spaceColumn: "space_ids", isPersonal };
  const hasSpace = "space_id" in SYNC_SCHEMA[table].columns;
  return { spaceColumn: hasSpace ? "space_id" : null, isPersonal };
}
