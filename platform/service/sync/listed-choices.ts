import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA } from "#shared/sync/schema.ts";
import { parseJson } from "../parse-json.ts";
import type { RowUpload, UploadRules } from "./upload-rules.ts";

/** Each of their tracked columns holds a whole list or record, as JSON. */
const tables = {
  browser_adblock_preferences: SYNC_SCHEMA.browser_adblock_preferences,
  browser_extension_preferences: SYNC_SCHEMA.browser_extension_preferences,
  settings: SYNC_SCHEMA.settings,
};

/** Keeps what several devices have changed in one list, none of which knew of the others. */
export const listedChoices: UploadRules = {
  amend({ table, op, before, values, previous }: RowUpload, after: SqlRow): SqlRow {
    const columns = Object.hasOwn(tables, table) && tables[table as keyof typeof tables];
    // Earlier versions of the client don't tell what they have changed.
    if (!columns || !before || (op === "PATCH" && !previous)) return after;
    const merged = { ...after };
    for (const column of columns.trackedColumns ?? []) {
      const value = values[column];
      if (value === undefined) continue;
      merged[column] = mergedList(before[column] ?? null, previous?.[column] ?? null, value);
    }
    return merged;
  },
  follow() {},
};

/** @param known what the device has changed into `next`. */
function mergedList(stored: SqlValue, known: SqlValue, next: SqlValue): SqlValue {
  if (stored === known) return next;
  const [before, after] = [entriesOf(known), entriesOf(next)];
  const merged = entriesOf(stored);
  for (const key of before.keys()) if (!after.has(key)) merged.delete(key);
  for (const [key, value] of after) if (before.get(key) !== value) merged.set(key, value);
  const isList = [stored, next].some((text) => Array.isArray(parseJson(String(text))));
  return JSON.stringify(isList ? [...merged.keys()] : Object.fromEntries(merged));
}

function entriesOf(text: SqlValue): Map<unknown, unknown> {
  const value = parseJson(String(text));
  if (Array.isArray(value)) return new Map(value.map((one) => [one, true]));
  return new Map(Object.entries(value ?? {}));
}
