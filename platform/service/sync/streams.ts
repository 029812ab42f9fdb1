import { createHash } from "node:crypto";
import { type SyncStreamSpec, syncSql, tablePolicy } from "#shared/sync/definitions/stream.ts";
import type { SqlValue, StreamParams } from "#shared/sync/engine.ts";
import { uploadedRowsStream } from "#shared/sync/protocol.ts";
import { syncStreams } from "#shared/sync/streams.ts";
import { SYNCED_TABLE_WRITES } from "#shared/sync/write-catalogue.ts";
import type { Clock } from "../contract.ts";
import type { Database } from "../database.ts";
import type { Callers } from "./callers.ts";
import { accessCondition } from "./row-access.ts";
import { paramNames, prepareStream, type SqlParams, type StreamTable } from "./stream-sql.ts";
import type { SyncedRows } from "./synced-rows.ts";

/** So many rows are looked at before other requests get their turn. */
const sliceSize = 2_000;

/** A bucket that nobody has followed for so long is removed; its followers begin anew. */
const unusedAfterMs = 30 * 86_400_000;

/** Who has missed more starts of the service begins anew. */
const rememberedStarts = 100;

/** What one stream with its parameters selects for one identity. All its clients share it. */
export interface Bucket {
  id: number;
  stream: Stream;
  params: SqlParams;
  identity: string;
  /** The spaces for which it was evaluated; null before the first time. */
  spaces: string | null;
  /** The last change that it takes into account. */
  evaluatedTo: number;
  /** The number of its own last change. */
  lastNumber: number;
  /** The first number since the service has started. */
  firstNumber: number;
  /** The numbers that it gave during each start before. */
  earlierNumbers: NumberRange[];
}

type NumberRange = [first: number, last: number];

interface Stream {
  name: string;
  /** The name and a mark of the SQL: when that changes, buckets made by the old one are worth nothing. */
  edition: string;
  paramNames: string[];
  tables: StreamTable[];
}

interface StoredBucket {
  bucket: number;
  spaces: string | null;
  evaluated_to: number;
  /** Null for a new one. */
  first_number: number | null;
  earlier_numbers: string;
  last_number: number;
}

type BucketParam = [name: string, value: SqlValue];

export interface BucketEntry {
  number: number;
  isSelected: boolean;
  table: string;
  id: string;
  /** How long the texts of the row are. */
  length: number;
}

/** Rows that a local database has uploaded stay with it, also while no other stream selects them. */
const uploadedRows: SyncStreamSpec = {
  name: uploadedRowsStream,
  priority: 1,
  tablePolicies: SYNCED_TABLE_WRITES.map(({ name }) =>
    tablePolicy(name, "recent", "The other streams may take up a new row later."),
  ),
  queries: SYNCED_TABLE_WRITES.map(({ name }) =>
    syncSql(`
      SELECT ${name}.* FROM uploaded_rows u JOIN ${name} ON ${name}.id = u.id
      WHERE u.database_id = subscription.parameter('database_id') AND u.table_name = '${name}'
        AND ${accessCondition(name)}`),
  ),
};

/** Knows what each identity may see of the streams, and what has changed of it since when. */
export class SyncStreams {
  private readonly streams: Map<string, Stream>;
  private readonly buckets = new Map<string, Bucket>();
  /** By key those that the open transaction has loaded, and those that it has brought up to date. */
  private readonly loaded = new Set<string>();
  private readonly evaluated = new Set<Bucket>();
  /** The ids of those that somebody has followed since the last look for unused ones. */
  private readonly followed = new Set<number>();
  private readonly forgetUploadedRows;
  private readonly selectEntries;
  private readonly storeEntries;
  private readonly storeNumbers;

  constructor(
    private readonly database: Database,
    private readonly rows: SyncedRows,
    private readonly callers: Callers,
    private readonly clock: Clock,
  ) {
    this.streams = new Map(
      [...syncStreams, uploadedRows].map((spec) => [
        spec.name,
        {
          name: spec.name,
          edition: editionOf(spec),
          paramNames: paramNames(spec),
          tables: prepareStream(database, spec),
        },
      ]),
    );
    this.forgetUploadedRows = database.statement(`
      DELETE FROM uploaded_rows WHERE database_id = ? AND until <= ?
      RETURNING table_name, (SELECT row FROM row_versions v
        WHERE v.table_name = uploaded_rows.table_name AND v.id = uploaded_rows.id) AS row`);
    this.selectEntries = database.statement(`
      SELECT b.number, b.present, v.table_name, v.id, v.length
      FROM bucket_rows b JOIN row_versions v USING (row)
      WHERE b.bucket = ? AND b.number > ? AND (b.present OR b.number > ?)
      ORDER BY b.number LIMIT ?`);
    this.storeEntries = database.statement(`
      INSERT INTO bucket_rows (bucket, number, row, version, present)
      SELECT ?, ? + key + 1, value ->> 0, value ->> 1, value ->> 2 FROM json_each(?) WHERE true
      ON CONFLICT DO UPDATE SET number = excluded.number, version = excluded.version,
        present = excluded.present`);
    this.storeNumbers = database.statement(
      "UPDATE buckets SET first_number = ?, earlier_numbers = ? WHERE bucket = ?",
    );
    database.onCommit(() => {
      this.loaded.clear();
      this.evaluated.clear();
    });
    database.onRollback(() => this.doubtBuckets());
  }

  /** The bucket of a stream; or why there is none. */
  open(identity: string, name: string, params: StreamParams): Bucket | string {
    const stream = this.streams.get(name);
    if (!stream) return `There is no stream ${name}.`;
    const missing = stream.paramNames.filter((param) => params[param] == null);
    if (missing.length > 0) return `The stream ${name} needs ${missing.join(" and ")}.`;

    const used = stream.paramNames.map((param): BucketParam => [param, params[param] as SqlValue]);
    const key = JSON.stringify([identity, name, used]);
    const known = this.buckets.get(key);
    if (known) return known;
    return this.database.transaction(() => {
      const bucket = this.loadBucket(identity, stream, used);
      this.buckets.set(key, bucket);
      this.loaded.add(key);
      return bucket;
    });
  }

  /**
   * Whether the bucket has ever given this number. After the data was restored from a backup, it has not
   * given those by which clients know of later changes.
   */
  hasGiven({ firstNumber, lastNumber, earlierNumbers }: Bucket, number: number): boolean {
    const ranges = [...earlierNumbers, [firstNumber, lastNumber] as const];
    return ranges.some(([first, last]) => first <= number && number <= last);
  }

  /**
   * Takes all changes into account that were made before the first step. A single change takes one
   * step; much work takes more, so that others get their turn in between.
   */
  *evaluate(bucket: Bucket): Generator<void, void> {
    this.followed.add(bucket.id);
    if (bucket.stream.name === uploadedRowsStream) this.forgetUploads(bucket);
    const spaces = this.callers.get(bucket.identity).spaceList;
    const isAnew = spaces !== bucket.spaces;
    const since = bucket.evaluatedTo;
    const evaluatedTo = this.rows.lastVersion;
    if (!isAnew && since === evaluatedTo) return;

    const params = this.paramsOf(bucket, spaces);
    let seen = 0;
    for (const table of bucket.stream.tables) {
      if (!isAnew && this.rows.lastVersionOf(table.name) <= since) continue;
      let candidates: number[] = JSON.parse(
        isAnew ? table.all(params) : this.rows.changedAfter(table.name, since),
      );
      // A page that was left long ago is smaller than all that has changed elsewhere meanwhile.
      const isPage = bucket.stream.paramNames.length > 0;
      if (isPage && candidates.length > sliceSize) candidates = JSON.parse(table.all(params));
      for (let start = 0; start < candidates.length; start += sliceSize) {
        if (seen >= sliceSize) {
          yield;
          seen = 0;
        }
        const slice = candidates.slice(start, start + sliceSize);
        seen += slice.length;
        this.compare(bucket, table, slice, params);
      }
    }
    this.evaluated.add(bucket);
    bucket.spaces = spaces;
    bucket.evaluatedTo = evaluatedTo;
    // What was no news to the bucket is looked at again after a restart, and is no news then either.
    if (!isAnew && seen === 0) return;
    this.database.run("UPDATE buckets SET spaces = ?, evaluated_to = ? WHERE bucket = ?", [
      spaces,
      evaluatedTo,
      bucket.id,
    ]);
  }

  /** What has changed after a number. Rows that left before `knownSince` are no news to the client. */
  entriesAfter(bucket: Bucket, number: number, knownSince: number, limit: number): BucketEntry[] {
    return this.selectEntries.all([bucket.id, number, knownSince, limit]).map((row) => ({
      number: row.number as number,
      isSelected: row.present === 1,
      table: row.table_name as string,
      id: row.id as string,
      length: row.length as number,
    }));
  }

  /** The rows of a table as JSON, as far as the stream still selects them. */
  readRows(bucket: Bucket, table: StreamTable, ids: string[]): string {
    const params = this.paramsOf(bucket, this.callers.get(bucket.identity).spaceList);
    return table.read({ ...params, ":ids": JSON.stringify(ids) });
  }

  /** Removes a part of what nobody has followed for long, and answers whether there is more. */
  removeUnused(): boolean {
    const { database } = this;
    const now = this.clock.now();
    return database.derivedTransaction(() => {
      database.run(
        "UPDATE buckets SET used_at = ? WHERE bucket IN (SELECT value FROM json_each(?))",
        [now, JSON.stringify([...this.followed])],
      );
      this.followed.clear();
      // Who comes back gets another bucket, since this one loses its rows piece by piece.
      const ended = database.all(
        `UPDATE buckets SET identity = bucket, used_at = 0 WHERE used_at BETWEEN 1 AND ?
         RETURNING bucket`,
        [now - unusedAfterMs],
      );
      const ids = new Set(ended.map(({ bucket }) => bucket));
      for (const [key, { id }] of this.buckets) if (ids.has(id)) this.buckets.delete(key);

      const [unused] = database.all("SELECT bucket FROM buckets WHERE used_at = 0 LIMIT 1");
      if (!unused) return false;
      const id = [Number(unused.bucket)];
      const { changes } = database.run(
        `DELETE FROM bucket_rows WHERE bucket = ?1 AND row IN
           (SELECT row FROM bucket_rows WHERE bucket = ?1 LIMIT ${sliceSize})`,
        id,
      );
      if (changes === 0) database.run("DELETE FROM buckets WHERE bucket = ?", id);
      return true;
    });
  }

  private compare(bucket: Bucket, table: StreamTable, rows: number[], params: SqlParams) {
    const differing = table.differing({ ...params, ":rows": JSON.stringify(rows) });
    if (differing === "[]") return;
    this.evaluated.add(bucket);
    const { changes } = this.storeEntries.run([bucket.id, bucket.lastNumber, differing]);
    bucket.lastNumber += changes;
  }

  /** Takes out of the bucket what was uploaded long ago, and looks at nothing else for it. */
  private forgetUploads(bucket: Bucket) {
    const params = this.paramsOf(bucket, this.callers.get(bucket.identity).spaceList);
    const databaseId = params[":param_database_id"] as string;
    const forgotten = this.forgetUploadedRows.all([databaseId, this.clock.now()]);
    if (forgotten.length === 0) return;
    for (const table of bucket.stream.tables) {
      const ofTable = forgotten.filter(({ table_name }) => table_name === table.name);
      const rows = ofTable.map(({ row }) => row as number);
      if (rows.length > 0) this.compare(bucket, table, rows, params);
    }
  }

  private paramsOf(bucket: Bucket, spaces: string): SqlParams {
    const { id, identity, params } = bucket;
    return { ...params, ":bucket": id, ":identity": identity, ":spaces": spaces };
  }

  private loadBucket(identity: string, stream: Stream, params: BucketParam[]): Bucket {
    const [row] = this.database.all(
      `INSERT INTO buckets (identity, stream, params, used_at) VALUES (?, ?, ?, ?)
       ON CONFLICT DO UPDATE SET used_at = excluded.used_at
       RETURNING bucket, spaces, evaluated_to, first_number, earlier_numbers,
         (SELECT coalesce(max(number), 0) FROM bucket_rows b WHERE b.bucket = buckets.bucket)
           AS last_number`,
      [identity, stream.edition, JSON.stringify(params), this.clock.now()],
    ) as unknown as [StoredBucket];
    const time = this.clock.now() * 1_000;
    const earlierNumbers: NumberRange[] = JSON.parse(row.earlier_numbers);
    if (row.first_number !== null) {
      const last = Math.max(row.first_number || time, row.last_number);
      earlierNumbers.push([row.first_number, last]);
    }
    // None is given twice: the clock was ahead, or a loss of power has taken back what clients have seen.
    const firstNumber = Math.max(time, ...earlierNumbers.flat()) + 1;
    const remembered = earlierNumbers.slice(-rememberedStarts);
    this.storeNumbers.run([firstNumber, JSON.stringify(remembered), row.bucket]);
    return {
      id: row.bucket,
      stream,
      params: Object.fromEntries(params.map(([name, value]) => [`:param_${name}`, value])),
      identity,
      spaces: row.spaces,
      evaluatedTo: row.evaluated_to,
      lastNumber: firstNumber,
      firstNumber,
      earlierNumbers: remembered,
    };
  }

  /** What was learned in a transaction that failed is not true. */
  private doubtBuckets() {
    for (const bucket of this.evaluated) bucket.spaces = null;
    for (const key of this.loaded) this.buckets.delete(key);
    this.evaluated.clear();
    this.loaded.clear();
  }
}

function editionOf({ name, queries }: SyncStreamSpec): string {
  return `${name} ${createHash("sha256").update(JSON.stringify(queries)).digest("hex")}`;
}
