import { compareShallow, observable, runInAction } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import { type Directory, selectListings } from "../../../../sync/queries/fs-listings.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { fsNodeKey } from "../node-keys.ts";

/** What the cache has of a directory. */
export interface Listing {
  /** As `ListedEntries` reads them; null when the directory is not cached. */
  entries: string | null;
  hasMore: boolean;
  /** It may have changed since. */
  isStale: boolean;
}

/** Follows the cached listings of directories. */
export class DirectoryListings {
  private readonly byKey = observable.map<string, Listing>({}, { deep: false });
  private readonly stop: Disposer;

  constructor({ db }: AppRuntime, directories: () => readonly Directory[]) {
    this.stop = db.watchQuery(
      () => selectListings(directories()),
      (rows) => this.take(rows),
      runInAction,
    );
  }

  close() {
    this.stop();
  }

  /** Undefined until the cache has been read. */
  get(directoryKey: string): Listing | undefined {
    return this.byKey.get(directoryKey);
  }

  /** A listing stays the same object until something in it changes. */
  private take(rows: readonly SqlRow[]) {
    const gone = new Set(this.byKey.keys());
    for (const { container_id, path, entries, has_more, status } of rows) {
      const key = fsNodeKey(String(container_id), String(path));
      gone.delete(key);
      const listing = {
        entries: entries === null ? null : String(entries),
        hasMore: Boolean(has_more),
        isStale: status !== "ready",
      };
      if (!compareShallow(this.byKey.get(key), listing)) this.byKey.set(key, listing);
    }
    for (const key of gone) this.byKey.delete(key);
  }
}
