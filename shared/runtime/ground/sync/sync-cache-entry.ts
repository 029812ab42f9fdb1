import type { SyncDefinition, SyncScope } from "../../../sync/definitions.ts";
import type { StreamParams, SyncStreamSubscription } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SYNC_BUDGET } from "./sync-budget.ts";
import { streamOwnershipKey } from "./sync-keys.ts";

/** What one watch asks of an entry. */
export interface SyncHolder {
  priority: number;
  ttl?: number;
  protectWhile?: () => boolean;
}

/** So long its holders stay the same before data that is here changes its priority. */
const restMs = 500;

/**
 * The subscriptions of one definition with its parameters, shared by all who watch it. Without holders
 * it is cold: its rows stay on the device until it is evicted.
 */
export class SyncCacheEntry {
  lastAccessedAt = Date.now();
  /** Null while it is held. */
  releasedAt: number | null = null;
  protected = false;
  /** The priority of the most urgent holder, once it rests; null while nothing is subscribed. */
  activePriority: number | null = null;
  /** The service has sent what it has, which a watch has waited for. It stays while anyone holds it. */
  hasArrived = false;
  /** One for each stream of the definition; another promise whenever they are subscribed anew. */
  subscriptions: Promise<SyncStreamSubscription[]> = Promise.resolve([]);
  private readonly holders = new Set<SyncHolder>();
  private restTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly runtime: AppRuntime,
    readonly key: string,
    private readonly definition: SyncDefinition,
    private readonly scope: SyncScope,
    private readonly params: StreamParams,
  ) {}

  get isHeld(): boolean {
    return this.holders.size > 0;
  }

  get ownershipKeys(): string[] {
    return this.definition.streams.map(({ name }) => streamOwnershipKey(name, this.params));
  }

  /** Whether the device has all its streams, by the engine's last status. */
  hasSynced(): boolean {
    const synced = this.runtime.db.streamSubscriptionStats().filter((stat) => stat.hasSynced);
    const keys = synced.map(({ name, params }) => streamOwnershipKey(name, params ?? {}));
    return this.ownershipKeys.every((key) => keys.includes(key));
  }

  acquire(holder: SyncHolder) {
    this.protected ||= holder.protectWhile?.() ?? false;
    this.holders.add(holder);
    this.lastAccessedAt = Date.now();
    this.releasedAt = null;
    this.followUrgency(holder.ttl);
  }

  /** A holder has got rows. */
  touch(holder: SyncHolder) {
    this.lastAccessedAt = Date.now();
    this.protected = holder.protectWhile?.() ?? false;
  }

  release(holder: SyncHolder) {
    if (!this.holders.delete(holder)) return;
    this.lastAccessedAt = Date.now();
    if (this.isHeld) this.followUrgency();
    else this.close();
  }

  async resubscribe(): Promise<void> {
    this.hasArrived = false;
    if (this.activePriority !== null) this.subscribe(this.activePriority);
    await this.subscriptions;
  }

  /** Makes it cold, whoever holds it. */
  close() {
    clearTimeout(this.restTimer);
    this.holders.clear();
    this.releasedAt = Date.now();
    this.protected = false;
    this.activePriority = null;
    this.hasArrived = false;
    this.replaceSubscriptions([]);
  }

  canBeEvicted(now: number, graceMs: number): boolean {
    return !this.protected && this.releasedAt !== null && now - this.releasedAt >= graceMs;
  }

  snapshot() {
    const { key, scope, params, lastAccessedAt, releasedAt, activePriority } = this;
    return {
      key,
      definitionId: this.definition.id,
      scope,
      params,
      lastAccessedAt,
      releasedAt,
      refCount: this.holders.size,
      protected: this.protected,
      active: activePriority !== null,
      activePriority,
    };
  }

  private get wantedPriority(): number {
    return Math.min(...[...this.holders].map(({ priority }) => priority));
  }

  /** For data that is here the priority matters only after an outage, and a switch between tabs is quicker without. */
  private followUrgency(ttl?: number) {
    clearTimeout(this.restTimer);
    const follow = () => {
      const { wantedPriority } = this;
      if (wantedPriority !== this.activePriority) this.subscribe(wantedPriority, ttl);
    };
    if (this.hasArrived) this.restTimer = setTimeout(follow, restMs);
    else follow();
  }

  private subscribe(
    priority: number,
    ttl = this.definition.cache.ttlSeconds ?? SYNC_BUDGET.defaultExplicitTtlSeconds,
  ) {
    const options = { ttl: Math.min(ttl, SYNC_BUDGET.maxExplicitTtlSeconds), priority };
    this.activePriority = priority;
    this.replaceSubscriptions(
      this.definition.streams.map(({ name }) =>
        this.runtime.db.syncStream(name, this.params).subscribe(options),
      ),
    );
  }

  /** The new holds are asked for before the old ones end, so no window ever sees the streams unheld. */
  private replaceSubscriptions(next: Promise<SyncStreamSubscription>[]) {
    const previous = this.subscriptions;
    this.subscriptions = Promise.all(next);
    // Whoever waits for the first sync tells of a failure.
    this.subscriptions.catch(() => {});
    previous.then(
      (subscriptions) => {
        for (const subscription of subscriptions) subscription.unsubscribe();
      },
      () => {},
    );
  }
}
