import {
  columnsOf,
  type SyncStreamSpec,
  USER_SPACES_CTE,
} from "#shared/sync/definitions/stream.ts";
import type { SqlValue } from "#shared/sync/engine.ts";
import { quoted } from "#shared/sync/schema/table.ts";
import type { TableName } from "#shared/sync/schema.ts";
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
  const userSpaces = "WITH user_spaces AS (SELECT value AS space_id FROM json_each(:spaces))";
  const columns = columnsOf(name, selected);
  return {
    name,
    columns,
    all: prepareLater(
      database,
      `${userSpaces} SELECT json_group_array(row) FROM (
        SELECT v.row FROM (${selected}) s
          CROSS JOIN row_versions v ON v.table_name = '${name}' AND v.id = s.id
        UNION
        SELECT b.row FROM bucket_rows b JOIN row_versions v USING (row)
          WHERE b.bucket = :bucket AND b.present AND v.table_name = '${name}')`,
    ),
    // This one is prepared at once, so that the service does not start with SQL that fails.
    differing: prepareText(
      database,
      `${userSpaces} SELECT json_group_array(json_array(row, version, is_selected)) FROM (
        SELECT v.row, v.version, b.version AS known_version, b.present AS was_selected,
          EXISTS (SELECT 1 FROM (${selected}) s WHERE s.id = v.id) AS is_selected
        FROM json_each(:rows) r
          CROSS JOIN row_versions v ON v.row = r.value
          LEFT JOIN bucket_rows b ON b.bucket = :bucket AND b.row = v.row)
      WHERE CASE WHEN is_selected THEN was_selected IS NOT 1 OR known_version <> version
        ELSE was_selected = 1 END`,
    ),
    read: prepareLater(
      database,
      `${userSpaces}
       SELECT json_group_array(json_array(${columns.map((column) => `s.${quoted(column)}`).join(", ")}))
       FROM json_each(:ids) i CROSS JOIN (${selected}) s ON s.id = i.value`,
    ),
  };
}

/** Turns the SQL of the streams' catalogue into that of SQLite. */
function toSqlite(sql: string): string {
  return (
    sql
      .replaceAll("auth.user_id()", ":identity")
      .replace(paramPattern, ":param_$1")
      .replaceAll("::text", "")
      // Without the plus SQLite would not look for the value in an index of an expression.
      .replaceAll("= CAST(", "= +CAST(")
      // A text that is no list overlaps with nothing; `json_each` alone would fail on it.
      .replace(
        /(\w+) && (\(SELECT [^)]+\))/g,
        `EXISTS (SELECT 1 FROM json_each(CASE WHEN json_valid($1) THEN $1 END) WHERE value IN $2)`,
      )
  );
}

function prepareLater(database: Database, sql: string): TextQuery {
  let query: TextQuery | undefined;
  return (params) => {
    query ??= prepareText(database, sql);
    return query(params);
  };
}

function prepareText(database: Database, sql: string): TextQuery {
  const statement = database.statement(sql);
  const names = [...new Set(sql.match(/:[a-z]\w*/g))];
  return (params) => {
    const values = Object.fromEntries(names.map((name) => [name, params[name] ?? null]));
    const [row] = statement.all(values);
    return Object.values(row ?? {})[0] as string;
  };
}
