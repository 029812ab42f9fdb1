// Brings all that a database holds out of files of the time when Postgres ran in WebAssembly, into one of these days.
import { existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import type { PGlite as OldDatabase } from "@electric-sql/pglite";
import { requireRoom } from "../full-disk.ts";
import { printPlainErrors } from "../plain-errors.ts";
import { damageCode } from "./old-files.ts";

const { PGlite } = await import("@electric-sql/pglite");
const { pgDump } = await import("@electric-sql/pglite-tools/pg_dump");
const { default: pg } = await import("pg");

/** So many bytes of a table are in memory at once. As text they are some times as many. */
const portionSize = 8_000_000;

/** Names and values are written in one way by it, whatever the settings of this database. */
const plain = `SET search_path = pg_catalog; SET client_encoding = UTF8;
  SET DateStyle = ISO; SET IntervalStyle = postgres; SET extra_float_digits = 1`;

/** Whoever owns a table must be allowed to make one in its schema. All roles are, by this one, while tables are made. */
const builder = "(builder)";

const letBuild = `DO $$ DECLARE place regnamespace; BEGIN
  FOR place IN SELECT oid FROM pg_namespace
    WHERE (oid >= 16384 OR nspname = 'public') AND NOT has_schema_privilege('${builder}', oid, 'CREATE')
  LOOP EXECUTE format('GRANT CREATE ON SCHEMA %s TO "${builder}"', place); END LOOP;
END $$`;

/** A dump lacks them, as they belong to all databases of a Postgres. A superuser gets the rights of "postgres". */
const roles = `
  SELECT concat_ws(' ', format('CREATE ROLE %I CONNECTION LIMIT %s PASSWORD %L VALID UNTIL %L',
      rolname, rolconnlimit, rolpassword, coalesce(rolvaliduntil, 'infinity')),
    CASE WHEN rolcanlogin THEN 'LOGIN' END, CASE WHEN NOT rolinherit THEN 'NOINHERIT' END,
    CASE WHEN rolsuper OR rolcreatedb THEN 'CREATEDB' END,
    CASE WHEN rolsuper OR rolcreaterole THEN 'CREATEROLE' END,
    CASE WHEN rolsuper OR rolbypassrls THEN 'BYPASSRLS' END,
    format('; GRANT "${builder}" TO %I WITH INHERIT TRUE', rolname)) AS line
  FROM pg_authid WHERE oid >= 16384
  UNION ALL SELECT format('GRANT %s TO %s WITH ADMIN %s, INHERIT %s, SET %s', roleid::regrole,
      member::regrole, admin_option::text, inherit_option::text, set_option::text)
    FROM pg_auth_members WHERE member >= 16384`;

/** All clients came as "postgres", so its settings are the database's. The last one of a name holds. */
const settings = `
  SELECT CASE WHEN setrole > 10 THEN setrole::regrole::text END AS role,
    split_part(setting, '=', 1) AS name, substr(setting, strpos(setting, '=') + 1) AS value
  FROM pg_db_role_setting, unnest(setconfig) AS setting ORDER BY setrole, setdatabase`;

const largeObjects = "SELECT oid, lomowner::regrole::text AS owner FROM pg_largeobject_metadata";

const sequences = `
  SELECT oid::regclass::text AS name FROM pg_class
  WHERE relkind = 'S' AND oid >= 16384 AND relpersistence <> 't'`;

const tables = `
  SELECT attrelid::regclass::text AS name, string_agg(quote_ident(attname), ', ' ORDER BY attnum) AS columns,
    array_agg(format('coalesce(pg_column_size(%I), 0)', attname)) AS sizes
  FROM pg_attribute JOIN pg_class ON pg_class.oid = attrelid
  WHERE relkind = 'r' AND attrelid >= 16384 AND relpersistence <> 't'
    AND attnum > 0 AND NOT attisdropped AND attgenerated = ''
  GROUP BY attrelid`;

/** By today's date, or by a table that is filled later, rows may break a rule that they met when they were written. */
const checks = `
  SELECT CASE conrelid WHEN 0 THEN 'DOMAIN ' || contypid::regtype ELSE 'TABLE ' || conrelid::regclass END AS owner,
    quote_ident(conname) AS name, pg_get_constraintdef(oid) AS rule
  FROM pg_constraint WHERE contype = 'c' AND conislocal AND oid >= 16384 ORDER BY oid`;

type Table = { name: string; columns: string; sizes: string[] };
type Setting = { role: string | null; name: string; value: string };

class Rows extends pg.Query {
  constructor(
    text: string,
    private readonly bytes: Buffer,
  ) {
    super(text);
  }

  handleCopyInResponse(connection: { sendCopyFromChunk(rows: Buffer): void; endCopyFrom(): void }) {
    connection.sendCopyFromChunk(this.bytes);
    connection.endCopyFrom();
  }
}

class Damage extends Error {}

/** Throws damage where Postgres refuses the files themselves. */
async function open(folder: string): Promise<OldDatabase> {
  // It would take the folder for a new one, and write over what is there.
  if (!existsSync(join(folder, "PG_VERSION"))) throw new Damage("PG_VERSION is missing");
  let complaint = "";
  const onStderr = (line: string) => {
    complaint ||= /\b(?:FATAL|PANIC): .*/.exec(line)?.[0] ?? "";
    return false;
  };
  try {
    return await PGlite.create(folder, { onStderr });
  } catch (error) {
    const isPassing = /no space left|out of memory|too many open files/i.test(complaint);
    throw complaint && !isPassing ? new Damage(complaint) : error;
  }
}

/** A client can have set what Postgres can't start with, as the name of a library that isn't here. */
async function openWithoutSettings(folder: string, damage: unknown): Promise<OldDatabase> {
  const file = join(folder, "postgresql.auto.conf");
  if (!(damage instanceof Damage) || !existsSync(file)) throw damage;
  renameSync(file, `${file}.dropped`);
  return open(folder);
}

const [, , folder = "", host = "", database = ""] = process.argv;
printPlainErrors();
process.once("uncaughtException", (error) => {
  console.error(`${folder}:`, error);
  process.exit(1);
});
const old = await open(folder)
  .catch((error) => openWithoutSettings(folder, error))
  .catch((error) => {
    console.error(`${folder}: ${error}`);
    process.exit(error instanceof Damage ? damageCode : 1);
  });
// The service may have been started with PGSSLMODE.
const client = new pg.Client({ host, user: "postgres", database, ssl: false });
await client.connect();

async function list<Row>(sql: string): Promise<Row[]> {
  await old.exec(plain);
  return (await old.query<Row>(sql)).rows;
}

/** Leaves out what Postgres refuses for what it says, such as what only a superuser may make: no row is lost by it. */
async function attempt(sql: string) {
  await client.query("SAVEPOINT attempt");
  try {
    await client.query(sql);
  } catch (error) {
    // The machine may lack something, or the connection is gone.
    if (!(error instanceof pg.DatabaseError) || /^(08|53|57|58|XX)/.test(error.code ?? ""))
      throw error;
    await client.query("ROLLBACK TO attempt");
    const statement = sql.replace(/^(--.*)?\n/gm, "").trim();
    console.error(`${folder}: Left out, since ${error.message}: ${statement}`);
  }
  await client.query("RELEASE attempt");
}

/** The statements that make each thing, in their order. */
async function definitions(...args: string[]): Promise<string[]> {
  const dump = await pgDump({ pg: old, args: ["--no-large-objects", ...args] });
  return (await dump.text()).split(
    /^(?=--\n-- (?:Name: .*; Type: |PostgreSQL database dump complete))/m,
  );
}

/** Of hundreds of columns. Added one after the other, they would be too deep for this Postgres. */
function sumOf(sizes: string[]): string {
  if (sizes.length < 2) return sizes.join();
  const middle = sizes.length / 2;
  return `(${sumOf(sizes.slice(0, middle))} + ${sumOf(sizes.slice(middle))})`;
}

async function fill({ name, columns, sizes }: Table) {
  const portions = await list<{ first: string; last: string }>(`
    SELECT min(ctid)::text AS first, max(ctid)::text AS last FROM (
      SELECT ctid, sum(24 + ${sumOf(sizes)}) OVER (ROWS UNBOUNDED PRECEDING) / ${portionSize} AS portion FROM ONLY ${name}
    ) AS rows GROUP BY portion ORDER BY min(ctid)`);
  for (const [place, { first, last }] of portions.entries()) {
    // Of a large table. What little there is has always had its room.
    if (place > 0) requireRoom(folder, portionSize);
    const source = `SELECT ${columns} FROM ONLY ${name} WHERE ctid BETWEEN '${first}' AND '${last}'`;
    const { blob } = await old.query(`COPY (${source}) TO '/dev/blob'`);
    const bytes = Buffer.from((await blob?.arrayBuffer()) ?? new ArrayBuffer(0));
    const copy = new Rows(`COPY ${name} (${columns}) FROM STDIN`, bytes);
    await new Promise((resolve, reject) => {
      copy.on("end", resolve);
      copy.on("error", reject);
      client.query(copy);
    });
  }
}

const [usual] = (await old.query<{ search_path: string }>("SHOW search_path")).rows;
await client.query(`BEGIN; CREATE ROLE "${builder}"`);
for (const { line } of await list<{ line: string }>(roles)) await attempt(line);

const first = await definitions("--section=pre-data", "--no-privileges");
for (const definition of first) {
  await attempt(definition);
  await client.query(letBuild);
}

await client.query(plain);
const { rows: rules } = await client.query<Record<"owner" | "name" | "rule", string>>(checks);
for (const { owner, name } of rules) await client.query(`ALTER ${owner} DROP CONSTRAINT ${name}`);

// A table may check or make values by functions, which find their names as they did for clients.
await client.query("SELECT set_config('search_path', $1, false)", [usual?.search_path]);
for (const table of await list<Table>(tables)) await fill(table);
for (const { name } of await list<{ name: string }>(sequences)) {
  const sql = `SELECT last_value::text, is_called FROM ${name}`;
  const [state] = await list<{ last_value: string; is_called: boolean }>(sql);
  await client.query("SELECT setval($1, $2, $3)", [name, state?.last_value, state?.is_called]);
}
for (const { oid, owner } of await list<{ oid: number; owner: string }>(largeObjects)) {
  const [object] = await list<{ bytes: Uint8Array }>(`SELECT lo_get(${oid}) AS bytes`);
  await client.query("SELECT lo_from_bytea($1, $2)", [oid, Buffer.from(object?.bytes ?? [])]);
  await client.query(`ALTER LARGE OBJECT ${oid} OWNER TO ${owner}`);
}

for (const { owner, name, rule } of rules) {
  await client.query(`ALTER ${owner} ADD CONSTRAINT ${name} ${rule} NOT VALID`);
  await attempt(`ALTER ${owner} VALIDATE CONSTRAINT ${name}`);
}

const all = await definitions("--section=pre-data", "--section=post-data");
const made = new Set(first);
for (const definition of all) if (!made.has(definition)) await attempt(definition);

for (const { role, name, value } of await list<Setting>(settings)) {
  const owner = role ? `ROLE ${role}` : `DATABASE "${database}"`;
  const setting = name
    .split(".")
    .map((part) => `"${part}"`)
    .join(".");
  const given = `SELECT set_config(${client.escapeLiteral(name)}, ${client.escapeLiteral(value)}, true)`;
  // A list of names would else become a single one.
  await attempt(`${given}; ALTER ${owner} SET ${setting} FROM CURRENT; RESET ALL`);
}
await client.query(`DROP OWNED BY "${builder}"; DROP ROLE "${builder}"`);
await old.close();
await client.query("COMMIT");
process.exit();
