import type { SyncStreamSpec } from "#shared/sync/definitions/stream.ts";
import { USER_SPACES_CTE } from "#shared/sync/definitions/stream.ts";
import type { SqlValue } from "#shared/sync/engine.ts";
import { SYNC_SCHEMA, type TableName } from "#shared/sync/schema.ts";
import type { Database } from "../database.ts";

export type SqlParams = Record<string, SqlValue>;

/** A prepared statement whose one result is a text; it takes what it names of the given values. */
export type TextQuery = (params: SqlParams) => string;

/** What the service asks of one table of a stream. Rows go by their number in `row_versions`. */
export interface StreamTable {
  name: TableName;
  columns: string[];
  /** All that the stream selects or the bucket holds, as a list of rows. */
  all: TextQuery;
  /** What has changed after `:since`, whether the stream selects it or not, as a list of rows. */
  changed: TextQuery;
  /** Which of `:rows` the bucket does not hold as they are, as `[row, version, isSelected]`. */
  differing: TextQuery;
  /** The content of those of `:ids` that the stream selects, as a list of lists. */
  read: TextQuery;
}

/** The parameters of a subscription that a stream reads. */
export function paramNames(stream: SyncStreamSpec): string[] {
  const matches = stream.queries.flatMap(({ sql }) => [...sql.matchAll(paramPattern)]);
  return [...new Set(matches.map(([, name]) => name as string))].sort();
}

const paramPattern = /subscription\.parameter\('(\w+)'\)/g;

export function prepareUserSpaces(database: Database): TextQuery {
  return prepareText(
    database,
    `SELECT json_group_array(space_id ORDER BY space_id) FROM (${toSqlite(USER_SPACES_CTE.sql)})`,
  );
}

export function prepareStream(database: Database, stream: SyncStreamSpec): StreamTable[] {
  return stream.tablePolicies.map(({ table }, index) => {
    const selected = toSqlite(stream.queries[index]?.sql ?? "");
    try {
      return prepareTable(database, table, selected);
    } catch (error) {
      const { message } = error as Error;
      throw new Error(`The SQL of the stream ${stream.name} for ${table} fails: ${message}.`);
    }
  });
}

function prepareTable(database: Database, name: TableName, selected: string): StreamTable {
  const prepare = (sql: string) =>
    prepareText(
      database,
      `WITH user_spaces AS (SELECT value AS space_id FROM json_each(:spaces)) ${sql}`,
    );
  const columns = columnsOf(database, name, selected);
  return {
    name,
    columns,
    all: prepare(`
      SELECT json_group_array(row) FROM (
        SELECT v.row FROM (${selected}) s
          CROSS JOIN row_versions v ON v.table_name = '${name}' AND v.id = s.id
        UNION
        SELECT b.row FROM bucket_rows b JOIN row_versions v USING (row)
          WHERE b.bucket = :bucket AND b.present AND v.table_name = '${name}')`),
    changed: prepareText(
      database,
      `SELECT json_group_array(row) FROM row_versions
       WHERE table_name = '${name}' AND version > :since`,
    ),
    differing: prepare(`
      SELECT json_group_array(json_array(row, version, is_selected)) FROM (
        SELECT v.row, v.version, b.version AS known_version, b.present AS was_selected,
          EXISTS (SELECT 1 FROM (${selected}) s WHERE s.id = v.id) AS is_selected
        FROM json_each(:rows) r
          CROSS JOIN row_versions v ON v.row = r.value
          LEFT JOIN bucket_rows b ON b.bucket = :bucket AND b.row = v.row)
      WHERE CASE WHEN is_selected THEN was_selected IS NOT 1 OR known_version <> version
        ELSE was_selected = 1 END`),
    read: prepare(`
      SELECT json_group_array(json_array(${columns.map((column) => `"${column}"`).join(", ")}))
      FROM (${selected}) WHERE id IN (SELECT value FROM json_each(:ids))`),
  };
}

/** Turns the SQL of the streams' catalogue into that of SQLite. */
function toSqlite(sql: string): string {
  return (
    sql
      .replaceAll("auth.user_id()", ":identity")
      .replace(paramPattern, ":param_$1")
      .replaceAll("::text", "")
      // A text that is no list overlaps with nothing; `json_each` alone would fail on it.
      .replace(
        /(\w+) && (\(SELECT [^)]+\))/g,
        `EXISTS (SELECT 1 FROM json_each(CASE WHEN json_valid($1) THEN $1 END) WHERE value IN $2)`,
      )
  );
}

/** The columns that a query gives, as far as the schema still has them. */
function columnsOf(database: Database, table: TableName, selected: string): string[] {
  const [row] = database.all(`
    WITH user_spaces AS (SELECT NULL AS space_id)
    SELECT s.* FROM (SELECT 1) LEFT JOIN (${selected}) s ON true LIMIT 1`);
  const defined = SYNC_SCHEMA[table].columns;
  const columns = Object.keys(row ?? {}).filter((name) => name !== "id" && name in defined);
  return ["id", ...columns];
}

function prepareText(database: Database, sql: string): TextQuery {
  const statement = database.prepare(sql);
  const names = [...new Set(sql.match(/:[a-z]\w*/g))];
  return (params) => {
    const values = Object.fromEntries(names.map((name) => [name, params[name] ?? null]));
    // `get` would leave the statement open, and with it a read transaction.
    const [row] = statement.all(values);
    return Object.values(row ?? {})[0] as string;
  };
}
