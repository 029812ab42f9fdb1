import type { SqlRow } from "#shared/sync/engine.ts";
import type { TableName } from "#shared/sync/schema.ts";
import { isTooLong, nameTooLong } from "../long-names.ts";
import { isShared } from "./row-access.ts";
import type { RowUpload } from "./upload-rules.ts";

/** What people name by sync. Titles of web pages are not theirs. */
const nameColumns: Partial<Record<TableName, string[]>> = {
  agents: ["name"],
  automations: ["name"],
  browser_profiles: ["name"],
  computer_space_memberships: ["label"],
  drive_items: ["name", "path"],
  live_sessions: ["label"],
  skills: ["name"],
  spaces: ["name"],
  threads: ["title"],
};

/** Of one column in a row that all members of a space have. */
const maxSharedText = 2 ** 20;

/** The sentence for the user when new clients, perhaps those of others, would have too much to load before they show anything. */
export function excessIn({
  table,
  before,
  values,
}: Pick<RowUpload, "table" | "before" | "values">): string | null {
  for (const [column, value] of Object.entries(values)) {
    if (typeof value !== "string" || value === before?.[column]) continue;
    const isName = nameColumns[table]?.includes(column);
    if (isName && isTooLong(nameIn(values, column), nameIn(before, column))) return nameTooLong;
    if (value.length > maxSharedText && isShared(table)) return "This text is too long";
  }
  return null;
}

/** Of a path, the part that is the item's own. */
function nameIn(row: SqlRow | null, column: string): string {
  const text = String(row?.[column] ?? "");
  return column === "path" ? text.slice(text.lastIndexOf("/") + 1) : text;
}
