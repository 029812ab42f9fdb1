/*
 * Follows the thread tabs of all tab stores, and registers a lifecycle subject for each new one
 * and unregisters those that are gone. Every new list is compared with ownIds, so a tab that only
 * changes its place or its store keeps its subject.
 */
import { compareShallow, reaction } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { TabLifecycleManager } from "./tab-lifecycle-manager.ts";
import { ThreadTabLifecycleSubject } from "./thread-tab-lifecycle-subject.ts";

/** Keeps a subject for each open thread, in either pane. */
export class ThreadTabRegistrar {
  private readonly ownIds = new Set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly lifecycle: TabLifecycleManager,
  ) {}

  follow(): Disposer {
    // The list is built anew each time, so it is compared by its members. Firing at once takes in
    // the tabs that are already open.
    return reaction(
      () => this.runtime.panes.tabStores.flatMap((store) => store.threadTabs),
      (tabs) => {
        const openIds = new Set(tabs.map(({ id }) => id));
        for (const id of this.ownIds) if (!openIds.has(id)) this.drop(id);
        for (const tab of tabs) {
          if (this.ownIds.has(tab.id)) continue;
          const subject = new ThreadTabLifecycleSubject(this.runtime, tab.id);
          const isActive = this.runtime.panes.activeSubjectIds.has(tab.id);
          // Marked before it is registered, so that the manager meets an unloaded tab as dormant
          // and not as live.
          if (!tab.content && !isActive) subject.markRestoredColdStart();
          this.ownIds.add(tab.id);
          this.lifecycle.registerSubject(subject);
        }
      },
      { equals: compareShallow, fireImmediately: true },
    );
  }

  private drop(id: string) {
    this.ownIds.delete(id);
    this.lifecycle.unregisterSubject(id);
  }
}
