import { action, computed, observable, runInAction, when } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";
import { AvailabilityState, type LocalAvailability } from "./availability-state.ts";
import type { SyncCacheEntry, SyncHolder } from "./sync-cache-entry.ts";
import type { RemoteSyncState, SyncWatchHandle, SyncWatchOptions } from "./sync-watch-options.ts";

/** So often a watch goes on to wait for subscriptions that have replaced those it waited for. */
const firstSyncAttempts = 8;

/** One holder of synced data: its local query and, on demand, its share in a cache entry. */
export class SyncWatch implements SyncWatchHandle {
  @observable accessor remote: RemoteSyncState = "none";

  private readonly availability = new AvailabilityState();
  private readonly holder: SyncHolder;
  private readonly firstSync: Promise<void>;
  private readonly stopLocal: Disposer | undefined;
  private isDisposed = false;
  private hadSynced: boolean | undefined;

  constructor(
    private readonly runtime: AppRuntime,
    { local, onRows, ttl, protectWhile }: SyncWatchOptions,
    priority: number,
    private readonly entry: SyncCacheEntry | null,
  ) {
    this.holder = { priority, ttl, protectWhile };
    // The rows that are here already come first: a subscription is a write, and they would wait for it.
    this.stopLocal =
      local &&
      runtime.db.watchQuery(
        local,
        (rows) => {
          this.availability.settle(rows);
          entry?.touch(this.holder);
          onRows?.(rows);
        },
        runInAction,
        { priority, onRestart: () => this.availability.reset() },
      );
    entry?.acquire(this.holder);
    this.firstSync = entry ? this.awaitLatestFirstSync(entry) : Promise.resolve();
  }

  get local(): LocalAvailability {
    return this.availability.state;
  }

  /** Looked up for whoever asks, since a start has many watches. */
  get wasSynced(): boolean {
    this.hadSynced ??= this.entry?.hasSynced() ?? false;
    return this.hadSynced;
  }

  @computed get showRemoteError(): boolean {
    return this.local === "empty" && this.remote === "error";
  }

  async waitForLocal(): Promise<void> {
    await when(() => this.availability.settled);
  }

  waitForFirstSync(): Promise<void> {
    return this.firstSync;
  }

  dispose() {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.stopLocal?.();
    this.entry?.release(this.holder);
  }

  private async awaitLatestFirstSync(entry: SyncCacheEntry): Promise<void> {
    this.setRemote("pending");
    for (let attempt = 0; attempt < firstSyncAttempts && !this.isDisposed; attempt++) {
      const { subscriptions } = entry;
      const outcome = await (entry.hasArrived ? "ready" : this.outcomeOf(subscriptions));
      if (!entry.isHeld) return;
      if (entry.subscriptions !== subscriptions) continue;
      entry.hasArrived = outcome === "ready";
      return this.setRemote(outcome);
    }
  }

  private outcomeOf(subscriptions: SyncCacheEntry["subscriptions"]): Promise<RemoteSyncState> {
    return subscriptions
      .then((all) => Promise.all(all.map((subscription) => subscription.waitForFirstSync())))
      .then(
        () => "ready",
        // Without a connection nothing is wrong with the stream itself.
        () => (this.runtime.syncStatus.transportUp ? "error" : "pending"),
      );
  }

  @action private setRemote(state: RemoteSyncState) {
    if (!this.isDisposed) this.remote = state;
  }
}
