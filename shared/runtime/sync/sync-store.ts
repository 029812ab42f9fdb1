/*
 * Turns a definition's id and the caller's options into a running watch. The definition, intent
 * and TTL are checked before any stream is opened, so a wrong call throws at once. Only on-demand
 * definitions with a known scope subscribe here; the promise of those subscriptions passes to the
 * `SyncWatch`, which releases them.
 */
import { type SyncDefinition, type SyncScope, syncDefinitionById } from "../../sync/definitions.ts";
import type { StreamParams, SyncStreamSubscription } from "../../sync/engine.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";
import { subscribePriority } from "./subscribe-priority.ts";
import { SyncWatch } from "./sync-watch.ts";
import type { SyncWatchHandle, SyncWatchOptions } from "./sync-watch-options.ts";

const defaultTtlSeconds = 14_400;
const maxTtlSeconds = 604_800;

/** Through this store views and stores ask for synced data. */
export class SyncStore extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  /** Follows the local rows of a definition, and has the service send what belongs to them. */
  watch(definitionId: string, options: SyncWatchOptions): SyncWatchHandle {
    const definition = syncDefinitionById(definitionId);
    if (!definition) throw new Error(`Unknown sync definition "${definitionId}"`);
    const priority = subscribePriority(definition, options.intent);
    const params = options.params?.() ?? {};
    // A given `scope` wins even when it returns null; the parameters are consulted only without
    // one.
    const scope = options.scope ? options.scope() : scopeFromParams(definition, params);
    // With null the watch follows just its local rows, and its `remote` stays `none`.
    const subscriptions =
      definition.mode === "onDemand" && scope
        ? this.subscribe(definition, params, priority ?? 3, options.ttl)
        : null;
    return new SyncWatch(this.runtime, options, priority, subscriptions);
  }

  private subscribe(
    { id, cache, streams }: SyncDefinition,
    params: StreamParams,
    priority: number,
    ttl = cache.ttlSeconds ?? defaultTtlSeconds,
  ): Promise<SyncStreamSubscription[]> {
    // Refuses zero, negative numbers, NaN and Infinity, also when the value comes from the
    // definition's cache.
    if (!(Number.isFinite(ttl) && ttl > 0)) {
      throw new Error(`Sync definition "${id}" requires a finite positive explicit TTL`);
    }
    // Longer wishes are cut to a week without an error: 700000 becomes 604800.
    const options = { ttl: Math.min(ttl, maxTtlSeconds), priority };
    return Promise.all(
      streams.map(({ name }) => this.runtime.db.syncStream(name, params).subscribe(options)),
    );
  }
}

/**
 * A missing, empty or non-string id gives null, and so no subscription.
 */
function scopeFromParams({ scope }: SyncDefinition, params: StreamParams): SyncScope | null {
  const id = params[scope.idParam];
  return typeof id === "string" && id ? { type: scope.type, id } : null;
}
