/*
 * Lists which synced tables a device may write, with which operations, and what a new row must
 * carry. `tableWrite` builds each entry and derives its conflict mode; `byName` and
 * `HARD_DELETE_TABLES` are computed once from the finished list when the module loads. A table
 * that is not listed has no admitted write, and `syncedTableSpec` answers null for it.
 */
import type { TableName } from "./schema.ts";

export type WriteOperation = "PUT" | "PATCH" | "DELETE";

/** How this device may write a synced table; the service admits nothing else. */
export interface SyncedTableWrite {
  /**
   * Typed as a name of the schema, so a misspelt table fails at compile time.
   */
  name: TableName;
  /** Columns that a row created here must carry with a value. */
  requiredPutFields: readonly string[];
  supportedOps: readonly WriteOperation[];
  /** "scope-upsert": there is one row at most for each combination of the values of `scopeKeys`. */
  conflictMode: "id-upsert" | "scope-upsert";
  /**
   * Empty for "id-upsert". The order counts, because `scopeUpsertKey` joins the values in it.
   */
  scopeKeys: readonly string[];
}

/**
 * These constants must stay above the list, which reads them while the module loads; further down
 * they would throw a ReferenceError.
 */
const all = ["PUT", "PATCH", "DELETE"] as const;
const withoutDelete = ["PUT", "PATCH"] as const;
const changes = ["PATCH"] as const;

/**
 * For `settings` the fourth argument `["user_id"]` makes the mode "scope-upsert", so user "u1" has
 * the scope key `settings:"u1"`. Each scope key here is also a required field, so a created row
 * can always name its scope; keep this when adding a table. An entry with `changes` needs no
 * required fields, as nothing is created.
 */
export const SYNCED_TABLE_WRITES: readonly SyncedTableWrite[] = [
  tableWrite("drive_items", all, ["space_id", "path", "type"]),
  tableWrite("spaces", withoutDelete, ["name", "identifier"]),
  tableWrite("settings", withoutDelete, ["user_id"], ["user_id"]),
  tableWrite("terminal_sessions", all, ["space_id", "computer_id", "owner_type"]),
  tableWrite("threads", all, ["title", "space_id", "user_id", "agent_id"]),
  tableWrite("agents", all, ["space_id", "name", "instructions"]),
  tableWrite("agent_memories", all, ["space_id", "agent_id", "key", "content"]),
  tableWrite("automations", all, ["space_id", "user_id", "name", "config"]),
  tableWrite("thread_user_state", withoutDelete, [
    "thread_id",
    "space_id",
    "user_id",
    "last_read_at",
  ]),
  tableWrite("messages", all, ["thread_id", "space_id", "user_id", "role"]),
  tableWrite("segments", all, ["message_id", "space_id", "user_id", "type", "order"]),
  tableWrite("live_sessions", all, [
    "space_id",
    "computer_id",
    "source_kind",
    "platform",
    "display",
    "protocol",
  ]),
  tableWrite("skills", withoutDelete, ["space_id", "name"]),
  tableWrite("app_runtimes", withoutDelete, [
    "space_id",
    "drive_item_id",
    "component_name",
    "component_type",
    "mode",
    "desired_state",
  ]),
  tableWrite("browser_profiles", all, ["computer_id", "space_id", "name", "provider"]),
  tableWrite(
    "browser_sessions",
    ["PUT", "DELETE"],
    ["profile_id", "computer_id", "space_id", "provider"],
  ),
  tableWrite("browser_windows", all, [
    "session_id",
    "computer_id",
    "space_id",
    "provider",
    "provider_window_id",
  ]),
  tableWrite("browser_tabs", all, ["session_id", "window_id", "computer_id", "space_id"]),
  tableWrite(
    "browser_history_urls",
    all,
    ["url", "last_visit_time", "space_id", "user_id"],
    ["space_id", "user_id", "url"],
  ),
  tableWrite("browser_history_visits", all, [
    "history_url_id",
    "visit_time",
    "transition",
    "space_id",
    "user_id",
  ]),
  tableWrite("browser_downloads", all, [
    "space_id",
    "user_id",
    "filename",
    "url",
    "state",
    "started_at",
  ]),
  tableWrite(
    "browser_extensions",
    all,
    [
      "user_id",
      "space_id",
      "extension_id",
      "version",
      "name",
      "permissions",
      "host_permissions",
      "bundle_hash",
    ],
    ["user_id", "space_id", "extension_id"],
  ),
  tableWrite(
    "browser_extension_preferences",
    all,
    ["user_id", "space_id", "browser_extension_id"],
    ["user_id", "space_id", "browser_extension_id"],
  ),
  tableWrite("browser_adblock_preferences", all, ["user_id", "space_id"], ["user_id", "space_id"]),
  tableWrite("bookmarks", all, ["user_id", "space_id", "kind", "title", "position", "date_added"]),
  tableWrite("computers", changes),
  tableWrite(
    "computer_space_memberships",
    all,
    ["computer_id", "space_id", "label"],
    ["computer_id", "space_id"],
  ),
  tableWrite("tool_policies", all, ["space_id", "tool_id", "policy"]),
  tableWrite(
    "ai_limits",
    all,
    ["space_id", "counter_type", "threshold"],
    ["space_id", "counter_type"],
  ),
  tableWrite("storages", changes),
  tableWrite("turn_changes", changes),
  tableWrite("turn_change_paths", changes),
];

/**
 * A function declaration is hoisted, which is why the list above can call it. With the defaults,
 * an entry of two arguments requires no fields and is matched by `id`.
 */
function tableWrite(
  name: TableName,
  supportedOps: readonly WriteOperation[],
  requiredPutFields: readonly string[] = [],
  scopeKeys: readonly string[] = [],
): SyncedTableWrite {
  // The mode follows from the keys, so an entry cannot claim "scope-upsert" without naming any.
  const conflictMode = scopeKeys.length > 0 ? "scope-upsert" : "id-upsert";
  return { name, requiredPutFields, supportedOps, conflictMode, scopeKeys };
}

/**
 * Keyed by plain strings, since the name in an upload is not checked by the compiler. If a table
 * were listed twice, the later entry would win here.
 */
const byName = new Map<string, SyncedTableWrite>(
  SYNCED_TABLE_WRITES.map((entry) => [entry.name, entry]),
);

/**
 * Callers must handle null: `scopeUpsertKey`, for one, throws on it.
 */
export function syncedTableSpec(table: string): SyncedTableWrite | null {
  return byName.get(table) ?? null;
}

/** Tables whose rows may be deleted for good from here; others are marked by `deleted_at`. */
export const HARD_DELETE_TABLES: ReadonlySet<string> = new Set(
  SYNCED_TABLE_WRITES.filter(({ supportedOps }) => supportedOps.includes("DELETE")).map(
    ({ name }) => name,
  ),
);
