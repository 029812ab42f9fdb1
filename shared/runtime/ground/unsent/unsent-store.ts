import { reaction } from "mobx";
import { parseRecord } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../stores/disposers.ts";
import { Listeners } from "../stores/listeners.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";
import { UnsentCopies } from "./unsent-copies.ts";
import { UnsentEntries } from "./unsent-entries.ts";
import { jsonOf, originOf, type UnsentState, unsentState, writtenAtOf } from "./unsent-state.ts";

export type UnsentKind =
  | "addresses"
  | "agents"
  | "apps"
  | "automations"
  | "commits"
  | "drafts"
  | "edits"
  | "files"
  | "forms"
  | "names"
  | "outbox"
  | "profiles"
  | "recordings"
  | "reports";

/** An entry as it was written at one time. */
export interface WrittenEntry {
  key: string;
  state: UnsentState;
}

/** In characters. A longer entry is in the database alone: local storage holds some five million for all. */
export const longestInStorage = 500_000;

/** The kinds that earlier versions had. */
const oldKinds = ["drafts", "outbox"] as const;

/** "lost" is what the browser took along with it: back in its place, or beside what is there since. */
export type UnsentChange =
  | { kind: "written"; key: string }
  /** By another window, which may have written again since. */
  | { kind: "followed"; key: string; state: UnsentState | null }
  | { kind: "lost"; key: string; besideNewer?: string };

/**
 * Keeps what users have written and not sent, whatever ends the page. Each entry is in local storage
 * at once. Browsers bring that to the disk up to a minute later, so `UnsentCopies` has it too.
 */
export class UnsentStore implements RuntimeModule {
  readonly changes = new Listeners<UnsentChange>();
  /** For whoever holds something back that is about to be copied, or to go with the page. */
  readonly beforeFlush = new Listeners();
  /** What this window has written and local storage does not tell the others. */
  readonly untold = new Listeners<WrittenEntry>();
  private readonly copies: UnsentCopies;
  /** What did not fit into local storage, here or in another window. */
  private readonly refused = new Map<string, UnsentState>();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    this.copies = new UnsentCopies(runtime, this);
  }

  init() {
    const userId = () => this.runtime.session.user?.id;
    const changeUser = (id?: string) => {
      // The next sign-in reads the copies, unless they have gone with a log-out.
      for (const key of this.refused.keys()) {
        if (!this.copies.isBehind(key)) this.refused.delete(key);
      }
      this.copies.leave();
      if (id) void this.readBack(id);
    };
    this.disposers.add(reaction(userId, changeUser, { fireImmediately: true }));
  }

  close() {
    this.disposers.dispose();
    this.copies.leave();
  }

  /** What is written while nobody is signed in lies under an empty id, and has no copy. */
  entriesOf<Entry extends object>(userId: string, kind: UnsentKind) {
    const entries = new UnsentEntries<Entry>(this, `${this.prefixOf(userId)}${kind}:`);
    this.takeOver(this.oldKey(userId, kind), entries);
    return entries;
  }

  /** Resolves when the user's entries are as they were before the browser ended, however it did. */
  readBack(userId: string): Promise<void> {
    return this.copies.readBack(userId);
  }

  /** For a change of local storage by another window. */
  followStorage(key: string | null, state: UnsentState | null) {
    if (!key || !this.isOfUser(key)) return;
    this.copies.note(key, writtenAtOf(state));
    if (writtenAtOf(state) >= writtenAtOf(this.refused.get(key))) this.refused.delete(key);
    this.changes.send({ kind: "followed", key, state });
  }

  /** For what another window has in `untold`. */
  followUntold({ key, state }: WrittenEntry) {
    if (!this.isOfUser(key)) return;
    this.copies.note(key, writtenAtOf(state));
    if (writtenAtOf(state) > writtenAtOf(this.stateOf(key))) this.refused.set(key, state);
    this.changes.send({ kind: "followed", key, state });
  }

  /** Something did not fit into local storage, and is not copied yet: it would go with the page. */
  get isAtRisk(): boolean {
    return [...this.refused.keys()].some((key) => this.copies.isBehind(key));
  }

  /** Copies now what would be copied soon. */
  flush(): Promise<void> {
    this.beforeFlush.send();
    return this.copies.flush();
  }

  prefixOf(userId: string): string {
    return `tovane:${this.runtime.env}:u:${userId}:unsent:`;
  }

  keys(prefix: string): string[] {
    const keys = new Set([...this.runtime.baseStorage.keys(), ...this.refused.keys()]);
    return [...keys].filter((key) => key.startsWith(prefix));
  }

  stateOf(key: string): UnsentState | null {
    const stored = this.runtime.baseStorage.get(key);
    const refused = this.refused.get(key);
    return refused && writtenAtOf(refused) > writtenAtOf(stored) ? refused : stored;
  }

  /**
   * Without JSON, the entry is removed.
   *
   * @param basis the state that the writer had before it, unless that is the stored one.
   */
  write(key: string, json: string, basis?: string) {
    const previous = this.stateOf(key);
    if (jsonOf(previous) === json) return;
    // A clock that was put back must not make the older state the newer one.
    const latest = Math.max(writtenAtOf(previous), this.copies.latestOf(key));
    const writtenAt = Math.max(Date.now(), latest + 1);
    const state = unsentState(writtenAt, json, basis ?? originOf(previous).id);
    this.set(key, state);
    this.copies.add(key, state, previous);
    if (this.refused.has(key)) this.untold.send({ key, state });
    this.changes.send({ kind: "written", key });
  }

  /** Empty when there is no such entry. */
  read(key: string): string {
    return jsonOf(this.stateOf(key));
  }

  set(key: string, state: UnsentState) {
    const { baseStorage } = this.runtime;
    if (state.length <= longestInStorage) baseStorage.set(key, state);
    if (baseStorage.get(key) === state) this.refused.delete(key);
    else this.refused.set(key, state);
  }

  forget(key: string) {
    this.runtime.baseStorage.remove(key);
    this.refused.delete(key);
    this.copies.drop(key);
  }

  /** At a log-out. The copies go with the database. */
  forgetUser(userId: string) {
    for (const key of this.keys(this.prefixOf(userId))) this.forget(key);
    for (const kind of oldKinds) this.runtime.baseStorage.remove(this.oldKey(userId, kind));
  }

  private isOfUser(key: string): boolean {
    return key.startsWith(this.prefixOf(this.runtime.session.user?.id ?? ""));
  }

  private oldKey(userId: string, kind: UnsentKind): string {
    return `tovane:${this.runtime.env}:u:${userId}:${kind}`;
  }

  /** Earlier versions kept all entries of a kind as one text. */
  private takeOver(key: string, entries: UnsentEntries<object>) {
    const { baseStorage } = this.runtime;
    const old = parseRecord(baseStorage.get(key));
    if (!old) return;
    // First, for there may be no room for both.
    baseStorage.remove(key);
    for (const [id, entry] of Object.entries(old)) {
      if (entry && !entries.get(id)) entries.put(id, entry);
    }
  }
}
