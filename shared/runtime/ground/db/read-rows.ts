import type { SqlExecutor, SqlRow } from "../../../sync/engine.ts";
import type { Query } from "../../../sync/queries/sql.ts";

/** Reads once. A query that lacks one of its inputs has no rows. */
export async function readRows(
  db: Pick<SqlExecutor, "getAll">,
  [sql, params]: Query,
): Promise<SqlRow[]> {
  return sql ? db.getAll(sql, params) : [];
}
