import type { SqlRow } from "../../../sync/engine.ts";
import {
  deleteUnsentEntries,
  selectUnsentEntries,
  selectUnsentTimes,
  upsertUnsentEntry,
} from "../../../sync/queries/unsent.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { jsonOf, originOf, type UnsentState, unsentState, writtenAtOf } from "./unsent-state.ts";
import type { UnsentStore } from "./unsent-store.ts";

/** As much typing can be lost with the browser. */
const copyAfterMs = 400;

/** After a failure, perhaps because the disk is full. */
const retryAfterMs = 5_000;

/** By then, local storage has lost a removed entry on the disk as well. */
const keepRemovalsMs = 3_600_000;

/** Copies of a user's unsent entries in the local database, which has them on the disk at once. */
export class UnsentCopies {
  private readonly waiting = new Map<string, UnsentState>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** The user whose copies have been read, or are being. */
  private reading: { userId: string; end: Promise<void> } | null = null;
  private hasRead = false;
  private hasFailed = false;
  /** The keys of each write that is under way. */
  private readonly writes = new Set<readonly string[]>();
  /** The states that this page has replaced before it had read the copies. */
  private readonly replaced = new Map<string, UnsentState>();
  /** When each entry was last written, as far as is known here. The copy of a removal outlives what storage has. */
  private readonly latest = new Map<string, number>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly store: UnsentStore,
  ) {}

  add(key: string, state: UnsentState, previous: UnsentState | null) {
    if (!this.hasRead && !this.replaced.has(key)) this.replaced.set(key, previous ?? "");
    this.note(key, writtenAtOf(state));
    this.waiting.set(key, state);
    this.flushAfter(copyAfterMs);
  }

  note(key: string, writtenAt: number) {
    this.latest.set(key, Math.max(writtenAt, this.latestOf(key)));
  }

  latestOf(key: string): number {
    return this.latest.get(key) ?? 0;
  }

  isBehind(key: string): boolean {
    return this.waiting.has(key) || [...this.writes].some((keys) => keys.includes(key));
  }

  drop(key: string) {
    this.waiting.delete(key);
  }

  async flush(): Promise<void> {
    this.stopTimer();
    const userId = this.reading?.userId;
    if (!userId || !this.hasRead || !this.isOpenFor(userId)) return;
    const states = [...this.waiting].filter(([key]) => key.startsWith(this.store.prefixOf(userId)));
    if (states.length === 0) return;
    for (const [key] of states) this.waiting.delete(key);
    const rows = states.map(([id, state]) => {
      return { id, writtenAt: writtenAtOf(state), json: jsonOf(state) };
    });
    const keys = states.map(([key]) => key);
    this.writes.add(keys);
    try {
      // An entry may have millions of signs: as one JSON text, all of them would keep the database busy for seconds.
      await Promise.all(rows.map((row) => this.runtime.db.execute(...upsertUnsentEntry(row))));
    } catch (error) {
      if (!this.hasFailed) console.warn("[unsent] copies wait for the database:", error);
      this.hasFailed = true;
      for (const [key, state] of states) if (!this.waiting.has(key)) this.waiting.set(key, state);
      if (this.isOpenFor(userId)) this.flushAfter(retryAfterMs);
      return;
    } finally {
      this.writes.delete(keys);
    }
    this.hasFailed = false;
    // An engine that was closed meanwhile has written nothing.
    if (!this.isOpenFor(userId)) return;
    for (const [key, state] of states) {
      if (!jsonOf(state) && this.store.stateOf(key) === state) this.store.forget(key);
    }
  }

  readBack(userId: string): Promise<void> {
    if (this.reading?.userId === userId) return this.reading.end;
    const end = this.read(userId).catch((error) => {
      console.warn("[unsent] copies are read at the next start:", error);
    });
    this.reading = { userId, end };
    return end;
  }

  /** The database is going to be closed, or wiped. */
  leave() {
    this.stopTimer();
    this.reading = null;
    this.hasRead = false;
    this.replaced.clear();
  }

  private flushAfter(ms: number) {
    this.timer ??= setTimeout(() => void this.flush(), ms);
  }

  private stopTimer() {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private isOpenFor(userId: string): boolean {
    const { db, session } = this.runtime;
    return session.user?.id === userId && db.hasEngine;
  }

  private async read(userId: string): Promise<void> {
    const { db } = this.runtime;
    const copiedAt = new Map<string, number>();
    for (const { id, written_at } of await db.getAll(...selectUnsentTimes())) {
      copiedAt.set(id as string, written_at as number);
      this.note(id as string, written_at as number);
    }
    const isNewer = ([key, at]: [string, number]) =>
      at > writtenAtOf(this.replaced.get(key) ?? this.store.stateOf(key));
    const newer = [...copiedAt].filter(isNewer).map(([key]) => key);
    const rows = newer.length > 0 ? await db.getAll(...selectUnsentEntries(newer)) : [];
    if (!this.isOpenFor(userId)) return;
    this.hasRead = true;
    const outdated = rows.filter((row) => this.takeBack(row)).map(({ id }) => id as string);
    if (outdated.length > 0) void db.execute(...deleteUnsentEntries(outdated));
    this.replaced.clear();
    for (const key of this.store.keys(this.store.prefixOf(userId))) {
      const state = this.store.stateOf(key);
      if (state && writtenAtOf(state) > (copiedAt.get(key) ?? 0)) this.add(key, state, null);
    }
  }

  /** Answers whether the copy is that of a removal which nobody needs to know any more. */
  private takeBack(row: SqlRow): boolean {
    const { store } = this;
    const key = row.id as string;
    const writtenAt = row.written_at as number;
    const json = row.json as string;
    if (this.replaced.has(key)) {
      if (json) store.changes.send({ kind: "lost", key, besideNewer: json });
      this.makeLatest(key);
      return false;
    }
    const known = store.stateOf(key);
    if (!json && !known) return writtenAt < Date.now() - keepRemovalsMs;
    if (writtenAt <= writtenAtOf(known)) return false;
    // A removal counts from now, since the disk has the old state for as long again.
    if (!json) store.write(key, "");
    else {
      store.set(key, unsentState(writtenAt, json));
      store.changes.send({ kind: "lost", key });
    }
    return false;
  }

  /** For what this page wrote after the clock was set back, and before it knew of the copy. */
  private makeLatest(key: string) {
    const state = this.store.stateOf(key);
    if (!state || writtenAtOf(state) >= this.latestOf(key)) return;
    const later = unsentState(this.latestOf(key) + 1, jsonOf(state), originOf(state).id);
    this.store.set(key, later);
    this.add(key, later, state);
  }
}
