import { reaction } from "mobx";
import {
  type SyncDefinition,
  type SyncScope,
  syncDefinitionById,
} from "../../../sync/definitions.ts";
import type { StreamParams } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../stores/disposers.ts";
import type { RuntimeModule } from "../stores/runtime-module.ts";
import { Turns } from "../stores/turns.ts";
import { dropUnwantedSubscriptions } from "./persisted-subscriptions.ts";
import { subscribePriority } from "./subscribe-priority.ts";
import { SYNC_BUDGET } from "./sync-budget.ts";
import { SyncCacheEntry } from "./sync-cache-entry.ts";
import { syncCacheKey } from "./sync-keys.ts";
import { createSyncOwnershipChannel, noOwnershipChannel } from "./sync-ownership.ts";
import { SyncWatch } from "./sync-watch.ts";
import type { SyncWatchHandle, SyncWatchOptions } from "./sync-watch-options.ts";

/** A hidden window's timers run seldom, so it counts as closed only after many missed turns. */
const peerStaleMs = 20 * SYNC_BUDGET.stuckCheckEveryMs;

/**
 * Through this store views and stores ask for synced data. What comes on demand is subscribed once for
 * all who watch it, and stays on the device afterwards as far as the budget allows.
 */
export class SyncStore implements RuntimeModule {
  private readonly cacheEntries = new Map<string, SyncCacheEntry>();
  private ownership = noOwnershipChannel;
  private readonly resubscribes = new Turns();
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.ownership = createSyncOwnershipChannel(this.runtime.windowId, { staleMs: peerStaleMs });
    this.disposers.add(
      every(SYNC_BUDGET.enforceEveryMs, () => this.enforceBudgets()),
      every(SYNC_BUDGET.stuckCheckEveryMs, () => this.reconcilePersistedSubscriptions()),
      reaction(
        () => this.runtime.syncStatus.connected,
        (connected) => {
          if (connected) this.resubscribeActive().catch(() => {});
        },
      ),
    );
  }

  close() {
    this.disposers.dispose();
    for (const entry of this.cacheEntries.values()) entry.close();
    this.cacheEntries.clear();
    this.ownership.close();
    this.ownership = noOwnershipChannel;
  }

  /** Follows the local rows of a definition, and has the service send what belongs to them. */
  watch(definitionId: string, options: SyncWatchOptions): SyncWatchHandle {
    const definition = syncDefinitionById(definitionId);
    if (!definition) throw new Error(`Unknown sync definition "${definitionId}"`);
    const priority = subscribePriority(definition, options.intent);
    return new SyncWatch(this.runtime, options, priority, this.entryFor(definition, options));
  }

  /** Tells the other windows what this one wants kept, and drops what nobody does. Never rejects. */
  async reconcilePersistedSubscriptions(): Promise<void> {
    const own = [...this.cacheEntries.values()].flatMap((entry) => entry.ownershipKeys);
    this.ownership.publish(own);
    const owned = new Set([...own, ...this.ownership.ownedByOthers()]);
    await dropUnwantedSubscriptions(this.runtime, owned).catch(() => {});
  }

  /** Subscribes all that is held anew: the engine may be another one than at the time of the watch. */
  resubscribeActive(): Promise<void> {
    return this.resubscribes.take(async () => {
      const held = [...this.cacheEntries.values()].filter((entry) => entry.isHeld);
      await Promise.all(held.map((entry) => entry.resubscribe()));
      this.runtime.debug.recordTransition("sync-on-demand-resubscribed", { count: held.length });
    });
  }

  /** Evicts cold entries; their rows leave after the next reconciliation. */
  async enforceBudgets(
    maxBytes: number = SYNC_BUDGET.globalBudgetMb * 2 ** 20,
    now = Date.now(),
    graceMs: number = SYNC_BUDGET.inactiveGraceMs,
    maxEntries: number = SYNC_BUDGET.maxOnDemandSubscriptions,
  ): Promise<void> {
    while (this.cacheEntries.size > maxEntries) if (!this.evictColdest(now, graceMs)) return;
    for (let evicted = 0; evicted < SYNC_BUDGET.maxEvictionsForSize; evicted++) {
      const bytes = await this.runtime.db.localStorageBytes().catch(() => 0);
      if (bytes <= maxBytes || !this.evictColdest(now, graceMs)) return;
    }
  }

  snapshotCacheEntries() {
    return [...this.cacheEntries.values()].map((entry) => entry.snapshot());
  }

  /** Null when there is nothing to subscribe. */
  private entryFor(definition: SyncDefinition, options: SyncWatchOptions): SyncCacheEntry | null {
    if (definition.mode !== "onDemand") return null;
    const params = options.params?.() ?? {};
    const scope = options.scope ? options.scope() : scopeFromParams(definition, params);
    if (!scope) return null;
    const { ttl } = options;
    if (ttl !== undefined && !(Number.isFinite(ttl) && ttl > 0)) {
      throw new Error(`Sync definition "${definition.id}" requires a finite positive explicit TTL`);
    }
    const key = syncCacheKey(scope, definition.id, params);
    const entry =
      this.cacheEntries.get(key) ??
      new SyncCacheEntry(this.runtime, key, definition, scope, params);
    this.cacheEntries.set(key, entry);
    return entry;
  }

  /** Answers whether there was one that may go. */
  private evictColdest(now: number, graceMs: number): boolean {
    const [coldest] = [...this.cacheEntries.values()]
      .filter((entry) => entry.canBeEvicted(now, graceMs))
      .sort((a, b) => a.lastAccessedAt - b.lastAccessedAt);
    return coldest !== undefined && this.cacheEntries.delete(coldest.key);
  }
}

function scopeFromParams({ scope }: SyncDefinition, params: StreamParams): SyncScope | null {
  const id = params[scope.idParam];
  return typeof id === "string" && id ? { type: scope.type, id } : null;
}

function every(periodMs: number, run: () => void): Disposer {
  const timer = setInterval(run, periodMs);
  return () => clearInterval(timer);
}
