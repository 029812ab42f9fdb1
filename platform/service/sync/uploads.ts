import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import { isUuid } from "#shared/sync/row-id.ts";
import { SYNC_SCHEMA, type TableName } from "#shared/sync/schema.ts";
import { databaseOfKey, type SyncUploadOp, type SyncUploadResponse } from "#shared/sync/upload.ts";
import { type SyncedTableWrite, syncedTableSpec } from "#shared/sync/write-catalogue.ts";
import { runsCode } from "../apps/runs-code.ts";
import { obstacleToCaller } from "../computers/current-caller.ts";
import { computersAreOff } from "../computers/reach.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { DriveItems } from "../files/drive-items.ts";
import type { ServiceParts } from "../parts.ts";
import type { Caller, Callers } from "./callers.ts";
import { pickColumns, type SyncedRows } from "./synced-rows.ts";
import { excessIn } from "./upload-limits.ts";
import type { RowUpload, UploadRules } from "./upload-rules.ts";
import { mayWrite } from "./write-access.ts";

/** Streams may take up an uploaded row later than its client stops holding on to it by itself. */
const uploadedRowsLastMs = 4 * 3_600_000;

/** How long a client may take to repeat a request whose answer it did not get. */
const answersLastMs = 90 * 86_400_000;

/** Columns that name a row of a table whose rows may be merged. */
const mergedReferences: Partial<Record<TableName, Record<string, TableName>>> = {
  browser_history_visits: { history_url_id: "browser_history_urls" },
  browser_extension_preferences: { browser_extension_id: "browser_extensions" },
};

/** A new row may come after the service has put something into it. */
const keptColumns: Partial<Record<TableName, string[]>> = {
  browser_profiles: [
    "automatic_verification_desired",
    "control_connection_reason",
    "control_connection_state",
    "control_connection_updated_at",
    "created_at",
    "proxy_checked_at",
    "proxy_config",
    "proxy_reason",
    "proxy_state",
  ],
  browser_sessions: ["created_at", "ended_at", "started_at"],
};

/** All that pages change of a computer. By the rest the service knows whose it is, and whether the agent has to ask. */
const computerSettings = [
  "auto_login",
  "dependencies_install_started_at",
  "desktop_enabled",
  "updated_at",
  "workspace_path",
];

/** Only the service writes these, into rows that clients make. */
const ownColumns: Partial<Record<TableName, string[]>> = {
  app_runtimes: [
    "attempt_started_at",
    "daemon_generation",
    "error_detail",
    "last_accessed_at",
    "observed_at",
    "observed_state",
    "slot_app_port",
    "slot_dev_pid",
    "slot_loopback_ip",
    "slot_proxy_port",
  ],
  automations: [
    "consecutive_failures",
    "last_error",
    "last_run_at",
    "pause_kind",
    "paused_at",
    "thread_id",
  ],
  computers: Object.keys(SYNC_SCHEMA.computers.columns).filter(
    (column) => !computerSettings.includes(column),
  ),
  drive_items: [
    // By this the space gets the row of an app, also of one that is private to another space.
    "app_id",
    "app_installation_error",
    "app_installation_identity",
    "app_installation_state",
    "credential_id",
    "storage_id",
  ],
  // Others type there.
  live_sessions: ["protocol", "url"],
  // The folder around the file goes with the skill.
  skills: ["container_drive_item_id", "file_path"],
};

/** Carries out what clients have written. */
export class Uploads {
  private readonly selectAnswer;
  private readonly rememberAnswer;
  private readonly selectMerged;
  private readonly rememberMerged;
  private readonly rememberUploaded;

  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly callers: Callers,
    private readonly clock: Clock,
    private readonly driveItems: DriveItems,
    private readonly rules: readonly UploadRules[],
  ) {
    this.selectAnswer = database.statement(
      "SELECT answer FROM answered_uploads WHERE identity = ? AND key = ?",
    );
    this.rememberAnswer = database.statement("INSERT INTO answered_uploads VALUES (?, ?, ?, ?)");
    this.selectMerged = database.statement(
      "SELECT kept_id FROM merged_rows WHERE table_name = ? AND id = ?",
    );
    this.rememberMerged = database.statement("INSERT OR REPLACE INTO merged_rows VALUES (?, ?, ?)");
    this.rememberUploaded = database.statement(
      "INSERT OR REPLACE INTO uploaded_rows VALUES (?, ?, ?, ?)",
    );
  }

  /** All that it admits takes effect together. A request that comes again changes nothing more. */
  apply(identity: string, ops: SyncUploadOp[], key: string | undefined): SyncUploadResponse {
    return this.database.transaction(() => {
      const known = key && this.answerTo(identity, key);
      if (known) return known;

      const databaseId = key ? databaseOfKey(key) : null;
      const written: RowUpload[] = [];
      const errors = ops.flatMap((op) => {
        const outcome = this.applyOne(this.callers.get(identity), op, databaseId);
        if (typeof outcome === "string") return [{ message: outcome }];
        if (outcome) written.push(outcome);
        return [];
      });
      for (const rules of this.rules) rules.follow(written);
      const answer = { ok: errors.length === 0, errors };
      if (key) {
        this.rememberAnswer.run([identity, key, JSON.stringify(answer), this.clock.now()]);
      }
      return answer;
    });
  }

  private answerTo(identity: string, key: string): SyncUploadResponse | null {
    const [row] = this.selectAnswer.all([identity, key]);
    return row ? JSON.parse(row.answer as string) : null;
  }

  /** Answers the sentence for the user when it refuses the operation, else what it wrote, if anything. */
  private applyOne(
    caller: Caller,
    upload: SyncUploadOp,
    databaseId: string | null,
  ): string | RowUpload | null {
    const spec = syncedTableSpec(upload.table);
    const refusal = refusalOf(upload, spec);
    if (refusal || !spec) return refusal;

    const { name: table } = spec;
    const values = this.valuesOf(table, upload.data);
    const id = this.keptId(spec, upload, values);
    const before = this.rows.read(table, id);
    if (!before && upload.op !== "PUT") return null;

    const replacesAll = upload.op === "PUT" && spec.conflictMode === "id-upsert";
    const base = replacesAll ? { ...emptyRow(table), ...keptValues(table, before) } : before;
    const after = upload.op === "DELETE" ? null : { ...base, ...values, id };
    const { database, rows } = this;
    if (!mayWrite({ database, rows }, caller, { table, id, before, after })) {
      return `You have no access to these ${nounOf(table)}`;
    }

    const excess = after && excessIn({ table, before, values });
    if (excess) return excess;
    const obstacle = obstacleToCaller();
    // By a rule the agent runs commands unasked, on the devices of others too; with computers off it runs none.
    const allowsCommands = table === "tool_policies" && obstacle !== computersAreOff;
    if (obstacle && (allowsCommands || runsCode({ table, id, before, after }))) return obstacle;

    const { op, previous } = upload;
    const change = { table, id, op, madeBy: caller.identity, before, values, previous };
    for (const rules of this.rules) {
      const refused = after && rules.refuse?.(change, after);
      if (refused) return refused;
    }
    const amended = after && this.amend(change, after);
    if (amended === "ignore") return null;
    if (table !== "drive_items") this.rows.write(table, id, amended);
    else if (amended) this.driveItems.write(before, amended, values.path ? upload.parentId : null);
    else if (before) this.driveItems.remove(before, caller.identity);
    if (!amended) return change;
    if (id !== upload.id) this.rememberMerged.run([table, upload.id, id]);
    if (databaseId) {
      this.rememberUploaded.run([databaseId, table, id, this.clock.now() + uploadedRowsLastMs]);
    }
    return change;
  }

  private amend(change: RowUpload, after: SqlRow): SqlRow | "ignore" {
    let amended: SqlRow | "ignore" = after;
    for (const rules of this.rules) {
      if (amended !== "ignore") amended = rules.amend(change, amended);
    }
    return amended;
  }

  /** What the upload says, with the ids that rows have here. */
  private valuesOf(table: TableName, data: SqlRow = {}): SqlRow {
    const { id: _, ...values } = data;
    for (const column of ownColumns[table] ?? []) delete values[column];
    for (const [column, target] of Object.entries(mergedReferences[table] ?? {})) {
      const id = values[column];
      if (typeof id === "string") values[column] = this.mergedInto(target, id) ?? id;
    }
    return values;
  }

  /** The row that an upload means: where a scope has one row only, it may bear another id here. */
  private keptId(
    { name: table, scopeKeys }: SyncedTableWrite,
    { op, id }: SyncUploadOp,
    values: SqlRow,
  ): string {
    if (scopeKeys.length === 0) return id;
    if (op !== "PUT") return this.mergedInto(table, id) ?? id;
    const scope = scopeKeys.map((key) => `"${key}" = ?`).join(" AND ");
    const [kept] = this.database.all(
      `SELECT id FROM ${table} WHERE ${scope} LIMIT 1`,
      scopeKeys.map((key) => values[key] as SqlValue),
    );
    return (kept?.id as string | undefined) ?? id;
  }

  /** The row that took up another one, unless that one exists by itself again. */
  private mergedInto(table: TableName, id: string): string | null {
    const [merged] = this.selectMerged.all([table, id]);
    return merged && !this.rows.read(table, id) ? (merged.kept_id as string) : null;
  }
}

/** Forgets what was answered on the first day of those that are too long ago, and answers whether there was any. */
export function forgetAnswers({ clock, database }: Pick<ServiceParts, "clock" | "database">) {
  const { changes } = database.run(
    `DELETE FROM answered_uploads WHERE answered_at <
       min(?, (SELECT min(answered_at) FROM answered_uploads) + 86400000)`,
    [clock.now() - answersLastMs],
  );
  return changes > 0;
}

const verbs = { PUT: "create", PATCH: "change", DELETE: "delete" };

function refusalOf({ table, op, id, data }: SyncUploadOp, spec: SyncedTableWrite | null) {
  const noun = nounOf(table);
  if (!spec?.supportedOps.includes(op)) return `You can't ${verbs[op]} ${noun}`;
  if (!isUuid(id)) return `These ${noun} have no valid id`;
  // Every member's window draws it, at every start.
  const bearer = { spaces: "A space", agents: "An agent" }[table];
  if (bearer && data?.name !== undefined && !String(data.name ?? "").trim()) {
    return `${bearer} needs a name`;
  }
  if (op !== "PUT") return null;
  const missing = spec.requiredPutFields
    .filter((name) => (data?.[name] ?? "") === "")
    // A teammate may be left without instructions.
    .filter((name) => !(table === "agents" && name === "instructions" && data?.[name] === ""));
  return missing.length > 0 ? `New ${noun} need ${missing.map(nounOf).join(" and ")}` : null;
}

function emptyRow(table: TableName): SqlRow {
  return Object.fromEntries(Object.keys(SYNC_SCHEMA[table].columns).map((name) => [name, null]));
}

function keptValues(table: TableName, before: SqlRow | null): SqlRow {
  return pickColumns(before ?? {}, [...(keptColumns[table] ?? []), ...(ownColumns[table] ?? [])]);
}

function nounOf(name: string): string {
  return name.replaceAll("_", " ");
}
