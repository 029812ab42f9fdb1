import type { TableName } from "./schema.ts";

export type WriteOperation = "PUT" | "PATCH" | "DELETE";

/** How this device may write a synced table; the service admits nothing else. */
export interface SyncedTableWrite {
  name: TableName;
  /** Columns that a row created here must carry with a value. */
  requiredPutFields: readonly string[];
  supportedOps: readonly WriteOperation[];
  /** "scope-upsert": there is one row at most for each combination of the values of `scopeKeys`. */
  conflictMode: "id-upsert" | "scope-upsert";
  scopeKeys: readonly string[];
}

export const SYNCED_TABLE_WRITES: readonly SyncedTableWrite[] = [
  {
    name: "drive_items",
    requiredPutFields: ["space_id", "path", "type"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "spaces",
    requiredPutFields: ["name", "identifier"],
    supportedOps: ["PUT", "PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "settings",
    requiredPutFields: ["user_id"],
    supportedOps: ["PUT", "PATCH"],
    conflictMode: "scope-upsert",
    scopeKeys: ["user_id"],
  },
  {
    name: "terminal_sessions",
    requiredPutFields: ["space_id", "computer_id", "owner_type"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "threads",
    requiredPutFields: ["title", "space_id", "user_id", "agent_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "agents",
    requiredPutFields: ["space_id", "name", "instructions"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "agent_memories",
    requiredPutFields: ["space_id", "agent_id", "key", "content"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "automations",
    requiredPutFields: ["space_id", "user_id", "name", "config"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "thread_user_state",
    requiredPutFields: ["thread_id", "space_id", "user_id", "last_read_at"],
    supportedOps: ["PUT", "PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "messages",
    requiredPutFields: ["thread_id", "space_id", "user_id", "role"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "segments",
    requiredPutFields: ["message_id", "space_id", "user_id", "type", "order"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "live_sessions",
    requiredPutFields: [
      "space_id",
      "computer_id",
      "source_kind",
      "platform",
      "display",
      "protocol",
    ],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "skills",
    requiredPutFields: ["space_id", "name"],
    supportedOps: ["PUT", "PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "app_runtimes",
    requiredPutFields: [
      "space_id",
      "drive_item_id",
      "component_name",
      "component_type",
      "mode",
      "desired_state",
    ],
    supportedOps: ["PUT", "PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_profiles",
    requiredPutFields: ["computer_id", "space_id", "name", "provider"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_sessions",
    requiredPutFields: ["profile_id", "computer_id", "space_id", "provider"],
    supportedOps: ["PUT", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_windows",
    requiredPutFields: ["session_id", "computer_id", "space_id", "provider", "provider_window_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_tabs",
    requiredPutFields: ["session_id", "window_id", "computer_id", "space_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_history_urls",
    requiredPutFields: ["url", "last_visit_time", "space_id", "user_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "scope-upsert",
    scopeKeys: ["space_id", "user_id", "url"],
  },
  {
    name: "browser_history_visits",
    requiredPutFields: ["history_url_id", "visit_time", "transition", "space_id", "user_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_downloads",
    requiredPutFields: ["space_id", "user_id", "filename", "url", "state", "started_at"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "browser_extensions",
    requiredPutFields: [
      "user_id",
      "space_id",
      "extension_id",
      "version",
      "name",
      "permissions",
      "host_permissions",
      "bundle_hash",
    ],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "scope-upsert",
    scopeKeys: ["user_id", "space_id", "extension_id"],
  },
  {
    name: "browser_extension_preferences",
    requiredPutFields: ["user_id", "space_id", "browser_extension_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "scope-upsert",
    scopeKeys: ["user_id", "space_id", "browser_extension_id"],
  },
  {
    name: "browser_adblock_preferences",
    requiredPutFields: ["user_id", "space_id"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "scope-upsert",
    scopeKeys: ["user_id", "space_id"],
  },
  {
    name: "bookmarks",
    requiredPutFields: ["user_id", "space_id", "kind", "title", "position", "date_added"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "computers",
    requiredPutFields: [],
    supportedOps: ["PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "computer_space_memberships",
    requiredPutFields: ["computer_id", "space_id", "label"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "scope-upsert",
    scopeKeys: ["computer_id", "space_id"],
  },
  {
    name: "tool_policies",
    requiredPutFields: ["space_id", "tool_id", "policy"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "ai_limits",
    requiredPutFields: ["space_id", "counter_type", "threshold"],
    supportedOps: ["PUT", "PATCH", "DELETE"],
    conflictMode: "scope-upsert",
    scopeKeys: ["space_id", "counter_type"],
  },
  {
    name: "storages",
    requiredPutFields: [],
    supportedOps: ["PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "turn_changes",
    requiredPutFields: [],
    supportedOps: ["PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
  {
    name: "turn_change_paths",
    requiredPutFields: [],
    supportedOps: ["PATCH"],
    conflictMode: "id-upsert",
    scopeKeys: [],
  },
];

const byName = new Map<string, SyncedTableWrite>(
  SYNCED_TABLE_WRITES.map((entry) => [entry.name, entry]),
);

export function syncedTableSpec(table: string): SyncedTableWrite | null {
  return byName.get(table) ?? null;
}

/** Tables whose rows may be deleted for good from here; others are marked by `deleted_at`. */
export const HARD_DELETE_TABLES: ReadonlySet<string> = new Set(
  SYNCED_TABLE_WRITES.filter(({ supportedOps }) => supportedOps.includes("DELETE")).map(
    ({ name }) => name,
  ),
);
