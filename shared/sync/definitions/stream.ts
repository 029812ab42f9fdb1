import { SYNC_SCHEMA, type TableName } from "../schema.ts";
import type { StreamHead } from "./heads.ts";

/** A selection of the service's rows that clients can follow. */
export interface SyncStreamSpec extends StreamHead {
  /** Reaches every client without being asked for; other streams are subscribed with parameters. */
  autoSubscribe?: true;
  with?: readonly CommonTable[];
  tablePolicies: readonly TablePolicy[];
  /** One for each table policy, in the same order. */
  queries: readonly StreamQuery[];
}

/**
 * SQL of the service. `auth.user_id()` is the user or computer that the connection's token names,
 * `subscription.parameter('x')` a parameter of the subscription, and `&&` the overlap of two lists.
 */
export interface StreamQuery {
  sql: string;
}

export interface CommonTable extends StreamQuery {
  name: string;
}

/** When a table's rows are needed: as soon as the program opens, only recent ones, or on demand. */
export type TablePolicyClass = "firstOpen" | "recent" | "onDemand";

/** Why and how a stream carries a table. */
export interface TablePolicy extends TablePolicyDetails {
  table: TableName;
  class: TablePolicyClass;
  reason: string;
}

interface TablePolicyDetails {
  /** How many days back the stream keeps rows. */
  retentionDays?: number;
  selectedColumnsOnly?: true;
  /** Fields of the observed state that a view shows, and those that only accompany them. */
  visibleFields?: readonly string[];
  metadataOnlyFields?: readonly string[];
}

export function tablePolicy(
  table: TableName,
  policyClass: TablePolicyClass,
  reason: string,
  details: TablePolicyDetails = {},
): TablePolicy {
  return { table, class: policyClass, reason, ...details };
}

export function syncSql(sql: string): StreamQuery {
  return { sql: sql.replace(/\s+/g, " ").trim() };
}

/** The columns that a query names; all of the schema for `*`. */
export function columnsOf(table: TableName, selected: string): string[] {
  const [, list = ""] = /^SELECT (.*?) FROM /.exec(selected) ?? [];
  return list.endsWith("*") ? ["id", ...Object.keys(SYNC_SCHEMA[table].columns)] : list.split(", ");
}

/** The spaces to which the connected user or computer belongs. */
export const USER_SPACES_CTE: CommonTable = {
  name: "user_spaces",
  ...syncSql(`
    SELECT id AS space_id FROM spaces
    WHERE id IN (SELECT space_id FROM user_space_memberships WHERE user_id = auth.user_id())
      OR id IN (SELECT space_id FROM computer_space_memberships
                WHERE computer_id::text = auth.user_id())`),
};

export function selectOfSpaces(table: TableName, columns = "*"): StreamQuery {
  return syncSql(`SELECT ${columns} FROM ${table} WHERE space_id IN user_spaces`);
}

/** Rows of the caller's spaces that are also the caller's own. */
export function selectOwn(table: TableName): StreamQuery {
  return syncSql(`${selectOfSpaces(table).sql} AND user_id = auth.user_id()`);
}
