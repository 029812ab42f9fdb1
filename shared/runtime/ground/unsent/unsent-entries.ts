import { parseRecord } from "../../../json.ts";
import type { Disposer } from "../stores/disposers.ts";
import type { UnsentState } from "./unsent-state.ts";
import type { UnsentChange, UnsentStore } from "./unsent-store.ts";

/** Entries of one kind that a user has not sent, each stored by itself. */
export class UnsentEntries<Entry extends object> {
  constructor(
    private readonly store: UnsentStore,
    private readonly prefix: string,
  ) {}

  ids(): string[] {
    const keys = this.store.keys(this.prefix).filter((key) => this.store.read(key));
    return keys.map((key) => key.slice(this.prefix.length));
  }

  get(id: string): Entry | undefined {
    return this.parse(this.store.read(this.prefix + id));
  }

  /** @param basis names the state that the writer had before it, if that may be no longer the stored one. */
  put(id: string, entry: Entry, basis?: string) {
    this.store.write(this.prefix + id, JSON.stringify(entry), basis);
  }

  remove(id: string, basis?: string) {
    this.store.write(this.prefix + id, "", basis);
  }

  stateOf(id: string): UnsentState | null {
    return this.store.stateOf(this.prefix + id);
  }

  /** Leaves no trace in this page; the copies go with the user's database. */
  clear() {
    for (const key of this.store.keys(this.prefix)) this.store.forget(key);
  }

  /** Hears of each change, whichever window makes it. */
  onChange(listener: (id: string, change: UnsentChange) => void): Disposer {
    return this.store.changes.add((change) => {
      const { key } = change;
      if (key.startsWith(this.prefix)) listener(key.slice(this.prefix.length), change);
    });
  }

  /**
   * Hears of an entry that was lost with the browser and has been found. It is in its place, unless this
   * page has written there since: then the listener gets it, for the user wants both.
   */
  onFound(id: string, listener: (besideNewer?: Entry) => void): Disposer {
    return this.store.changes.add((change) => {
      if (change.kind !== "lost" || change.key !== this.prefix + id) return;
      listener(change.besideNewer ? this.parse(change.besideNewer) : undefined);
    });
  }

  private parse(json: string): Entry | undefined {
    return (parseRecord(json) as Entry | null) ?? undefined;
  }
}
