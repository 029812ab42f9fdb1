/*
 * Turns a database row into a space summary; a logo_path that is no string leaves the logoPath key
 * out altogether.
 */
import type { SqlRow } from "../../../sync/engine.ts";
import type { SpaceSummary } from "../../../types/accounts.ts";

export function spaceFromRow(row: SqlRow): SpaceSummary {
  return {
    id: row.id as string,
    identifier: row.identifier as string,
    name: row.name as string,
    ...(typeof row.logo_path === "string" && { logoPath: row.logo_path }),
    createdAt: row.created_at as number,
    updatedAt: row.updated_at as number,
  };
}
