import type { StreamParams } from "#shared/sync/engine.ts";
import type { StreamChanges, StreamRequest } from "#shared/sync/protocol.ts";
import type { LocalFile } from "./local-file.ts";
import type { HoldOptions, StreamName } from "./session.ts";

/** A stream that the service sends to everyone, without parameters. */
export interface AutoStream {
  name: string;
  priority: number;
}

/** One window's claim to a stream. */
export interface StreamHold extends HoldOptions {
  windowId: string;
}

export interface Stream {
  /** Its number at the service; never used again for another stream. */
  readonly key: number;
  readonly name: string;
  readonly params: StreamParams;
  readonly isAuto: boolean;
  priority: number;
  /** Somebody has subscribed it. */
  isExplicit: boolean;
  /** Seconds from the end of the last hold to the end of the subscription. */
  ttl: number;
  /** Null while somebody holds it. */
  expiresAt: number | null;
  position: string | null;
  hasSynced: boolean;
  /** Rises when the service starts anew. Rows that stay in an older round are then not selected any more. */
  round: number;
  isRenewing: boolean;
  readonly holds: Set<StreamHold>;
}

/**
 * The streams that this database follows. They are kept in the file, so that a restart goes on where
 * it was. All methods that change one run within a writing turn.
 */
export class Streams {
  /** True from the first time on that all streams which everyone has were complete. */
  hasSynced = false;
  priorityOneSynced = false;
  private byKey = new Map<number, Stream>();

  constructor(
    private readonly file: LocalFile,
    private readonly autoStreams: readonly AutoStream[],
    private readonly now: () => number,
  ) {}

  [Symbol.iterator](): Iterator<Stream> {
    return this.byKey.values();
  }

  get(key: number): Stream | undefined {
    return this.byKey.get(key);
  }

  find({ name, params }: StreamName): Stream | undefined {
    const wanted = canonical(params);
    return [...this].find((stream) => stream.name === name && canonical(stream.params) === wanted);
  }

  start() {
    for (const { name, priority } of this.autoStreams) {
      this.file.run(
        `INSERT INTO sync_streams (name, params, priority) VALUES (?, '{}', ?)
         ON CONFLICT DO UPDATE SET priority = excluded.priority WHERE priority <> excluded.priority`,
        [name, priority],
      );
    }
    this.load();
    // Whoever held these has ended together with the last core.
    for (const stream of this) {
      if (stream.expiresAt === null && !stream.isAuto) this.startToExpire(stream);
    }
  }

  /** Reads them from the file, as after a transaction that was rolled back. */
  load() {
    const holds = new Map([...this.byKey.values()].map((stream) => [stream.key, stream.holds]));
    const { rows } = this.file.run("SELECT * FROM sync_streams ORDER BY key");
    const streams = rows.map((row): Stream => {
      const key = row.key as number;
      return {
        key,
        name: row.name as string,
        params: JSON.parse(row.params as string),
        isAuto: row.params === "{}" && this.autoStreams.some(({ name }) => name === row.name),
        priority: row.priority as number,
        isExplicit: row.explicit === 1,
        ttl: row.ttl as number,
        expiresAt: row.expires_at as number | null,
        position: row.position as string | null,
        hasSynced: row.synced === 1,
        round: row.round as number,
        isRenewing: row.renewing === 1,
        holds: holds.get(key) ?? new Set(),
      };
    });
    this.byKey = new Map(streams.map((stream) => [stream.key, stream]));
    const state = this.file.run("SELECT has_synced, priority_one_synced FROM sync_state").rows[0];
    this.hasSynced = state?.has_synced === 1;
    this.priorityOneSynced = state?.priority_one_synced === 1;
  }

  hold(name: StreamName, hold: StreamHold): Stream {
    const known = this.find(name);
    const stream = known ?? this.add(name, hold.priority);
    stream.holds.add(hold);
    stream.isExplicit = true;
    stream.ttl = hold.ttl;
    stream.expiresAt = null;
    this.chooseUrgency(stream);
    this.save(stream);
    return stream;
  }

  release(stream: Stream, hold: StreamHold) {
    if (!stream.holds.delete(hold)) return;
    if (stream.holds.size === 0) this.startToExpire(stream);
    else this.chooseUrgency(stream);
    this.save(stream);
  }

  /** Ends the subscription for all its holders. */
  drop(stream: Stream) {
    stream.holds.clear();
    stream.isExplicit = false;
    stream.expiresAt = this.now();
    this.save(stream);
  }

  /** Streams that nobody needs any more, and whose rows may go while the service answers. */
  expired(): Stream[] {
    const now = this.now();
    return [...this].filter(
      ({ isAuto, expiresAt }) => !isAuto && expiresAt !== null && expiresAt <= now,
    );
  }

  remove({ key }: Stream) {
    this.file.run("DELETE FROM sync_streams WHERE key = ?", [key]);
    this.byKey.delete(key);
  }

  /** Notes the place that the service's changes reach, before their rows are written. */
  advance(stream: Stream, { position, synced, reset }: StreamChanges) {
    if (reset) {
      stream.round++;
      stream.isRenewing = true;
    }
    stream.position = position;
    if (synced && !stream.hasSynced) {
      stream.hasSynced = true;
      this.noteMilestones();
    }
    this.save(stream);
  }

  endRenewal(stream: Stream) {
    stream.isRenewing = false;
    this.save(stream);
  }

  private add({ name, params }: StreamName, priority: number): Stream {
    const { rows } = this.file.run(
      "INSERT INTO sync_streams (name, params, priority) VALUES (?, ?, ?) RETURNING key",
      [name, canonical(params), priority],
    );
    this.load();
    return this.byKey.get(rows[0]?.key as number) as Stream;
  }

  private noteMilestones() {
    const missing = [...this].filter(({ isAuto, hasSynced }) => isAuto && !hasSynced);
    this.hasSynced ||= missing.length === 0;
    this.priorityOneSynced ||= !missing.some(({ priority }) => priority === 1);
    this.file.run("UPDATE sync_state SET has_synced = ?, priority_one_synced = ?", [
      Number(this.hasSynced),
      Number(this.priorityOneSynced),
    ]);
  }

  private chooseUrgency(stream: Stream) {
    if (stream.isAuto) return;
    stream.priority = Math.min(...[...stream.holds].map(({ priority }) => priority));
  }

  private startToExpire(stream: Stream) {
    stream.expiresAt = this.now() + stream.ttl * 1000;
    this.save(stream);
  }

  private save(stream: Stream) {
    this.file.run(
      `UPDATE sync_streams SET priority = ?, explicit = ?, ttl = ?, expires_at = ?, position = ?,
         synced = ?, round = ?, renewing = ? WHERE key = ?`,
      [
        stream.priority,
        Number(stream.isExplicit),
        stream.ttl,
        stream.expiresAt,
        stream.position,
        Number(stream.hasSynced),
        stream.round,
        Number(stream.isRenewing),
        stream.key,
      ],
    );
  }
}

export function requestOf({ key, name, params, priority, position }: Stream): StreamRequest {
  return { key, name, params, priority, position };
}

function canonical(params: StreamParams): string {
  const entries = Object.entries(params).sort(([a], [b]) => (a < b ? -1 : 1));
  return JSON.stringify(Object.fromEntries(entries));
}
