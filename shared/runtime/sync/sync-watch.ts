/*
 * Tracks two independent states for one watch: `local` follows the rows of the query, `remote` the
 * first sync of the streams. Both start in the constructor, and `showRemoteError` joins them. The
 * holder must call `dispose`, which ends the query and gives up the subscriptions.
 */
import { action, computed, observable, when } from "mobx";
import type { SyncStreamSubscription } from "../../sync/engine.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { Disposer } from "../disposers.ts";
import type {
  LocalAvailability,
  RemoteSyncState,
  SyncWatchHandle,
  SyncWatchOptions,
} from "./sync-watch-options.ts";

/** One holder of synced data: its local query and its subscriptions. */
export class SyncWatch implements SyncWatchHandle {
  @observable accessor local: LocalAvailability = "pending";
  @observable accessor remote: RemoteSyncState = "none";

  private readonly firstSync: Promise<void>;
  private readonly stopLocal: Disposer | null;
  private isDisposed = false;

  constructor(
    private readonly runtime: AppRuntime,
    { local, onRows }: SyncWatchOptions,
    priority: number | null,
    private readonly subscriptions: Promise<SyncStreamSubscription[]> | null,
  ) {
    this.stopLocal = local
      ? runtime.db.watchQuery(
          local,
          (rows) => {
            // Set before `onRows`, so that the callback already sees the new state.
            this.setLocal(rows.length > 0 ? "available" : "empty");
            onRows?.(rows);
          },
          action((deliver: () => void) => deliver()),
          { priority: priority ?? undefined, onRestart: () => this.setLocal("pending") },
        )
      : null;
    // Runs synchronously up to its first `await`, so with subscriptions `remote` is `pending` as
    // soon as the constructor returns.
    this.firstSync = this.awaitFirstSync();
  }

  @computed get showRemoteError(): boolean {
    return this.local === "empty" && this.remote === "error";
  }

  /**
   * Needs a `local` query: without one nothing here moves `local` on from `pending`, and the
   * promise stays open.
   */
  async waitForLocal(): Promise<void> {
    await when(() => this.local !== "pending");
  }

  /**
   * Resolves after a failure too, so look at `remote` for the outcome.
   */
  waitForFirstSync(): Promise<void> {
    return this.firstSync;
  }

  dispose() {
    if (this.isDisposed) return;
    this.isDisposed = true;
    this.stopLocal?.();
    // Subscriptions may still be on their way; they are released once they arrive. A rejection is
    // ignored here because `awaitFirstSync` handles it.
    this.subscriptions?.then(
      (subscriptions) => {
        for (const subscription of subscriptions) subscription.unsubscribe();
      },
      () => {},
    );
  }

  @action private setLocal(state: LocalAvailability) {
    this.local = state;
  }

  private async awaitFirstSync(): Promise<void> {
    if (!this.subscriptions) return;
    this.setRemote("pending");
    try {
      const subscriptions = await this.subscriptions;
      await Promise.all(subscriptions.map((subscription) => subscription.waitForFirstSync()));
      this.setRemote("ready");
    } catch {
      // Without a connection nothing is wrong with the stream itself.
      const { connected, connecting } = this.runtime.db.syncStatus;
      this.setRemote(connected || connecting ? "error" : "pending");
    }
  }

  /**
   * A first sync can settle after `dispose`; the state then stays as it was.
   */
  @action private setRemote(state: RemoteSyncState) {
    if (!this.isDisposed) this.remote = state;
  }
}
