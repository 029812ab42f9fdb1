import { compareStructural, observable, reaction } from "mobx";
import type { SyncIntent, SyncScope } from "../../../sync/definitions.ts";
import type { StreamParams } from "../../../sync/engine.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../stores/disposers.ts";
import type { RemoteSyncState, SyncWatchHandle } from "./sync-watch-options.ts";

interface BucketPaginatorOptions {
  runtime: Pick<AppRuntime, "sync">;
  definitionId: string;
  paramsFor: (key: string) => StreamParams;
  scope: () => SyncScope | null;
  intent: () => SyncIntent;
  protectWhile: (key: string) => boolean;
}

/** Keeps the pages in view subscribed: a page is one on-demand definition with the parameters of a key. */
export class BucketPaginator {
  private readonly held = observable.map<string, SyncWatchHandle>(undefined, { deep: false });
  private readonly stopFollowing: Disposer;

  constructor(private readonly options: BucketPaginatorOptions) {
    this.stopFollowing = reaction(
      () => [options.scope(), options.intent()],
      () => {
        for (const key of [...this.held.keys()]) this.subscribe(key);
      },
      { equals: compareStructural },
    );
  }

  /** Holds these keys alone. Above the cap the protected ones come first. */
  setActive(keys: readonly string[], cap: number) {
    const kept = new Set(this.choose(keys, cap));
    for (const key of [...this.held.keys()]) if (!kept.has(key)) this.unsubscribe(key);
    for (const key of kept) if (!this.held.has(key)) this.subscribe(key);
  }

  /** Null for a key that is not held. */
  statusFor(key: string): Exclude<RemoteSyncState, "none"> | null {
    const watch = this.held.get(key);
    if (!watch) return null;
    if (watch.remote === "ready" || watch.remote === "error") return watch.remote;
    // Its rows are here, though the engine has yet to say so for this hold.
    return watch.wasSynced ? "ready" : "pending";
  }

  async retry(key: string): Promise<void> {
    if (!this.held.has(key)) return;
    this.subscribe(key);
    await this.held.get(key)?.waitForFirstSync();
  }

  dispose() {
    this.stopFollowing();
    for (const key of [...this.held.keys()]) this.unsubscribe(key);
  }

  private choose(keys: readonly string[], cap: number): readonly string[] {
    if (keys.length <= cap) return keys;
    const isProtected = new Map(keys.map((key) => [key, this.options.protectWhile(key)]));
    return [
      ...keys.filter((key) => isProtected.get(key)),
      ...keys.filter((key) => !isProtected.get(key)),
    ].slice(0, cap);
  }

  /** The new hold begins before the old one ends, so that the rows stay. */
  private subscribe(key: string) {
    const { runtime, definitionId, paramsFor, scope, intent, protectWhile } = this.options;
    const previous = this.held.get(key);
    const watch = runtime.sync.watch(definitionId, {
      params: () => paramsFor(key),
      scope,
      intent: intent(),
      protectWhile: () => protectWhile(key),
    });
    this.held.set(key, watch);
    previous?.dispose();
  }

  private unsubscribe(key: string) {
    const watch = this.held.get(key);
    this.held.delete(key);
    watch?.dispose();
  }
}
