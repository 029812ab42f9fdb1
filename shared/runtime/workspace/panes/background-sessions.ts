import { action, compareStructural, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import {
  listBackgroundResources,
  type PaneBackgroundResource,
  paneBackgroundResources,
  viewedIds,
} from "./background-resources.ts";
import { ShownElsewhere } from "./shown-elsewhere.ts";

/** A shell comes a moment before its tab, and goes a moment after it. */
const newcomerMs = 1000;

/** What goes on without a tab. */
export class BackgroundSessions {
  @observableRef accessor resources: readonly PaneBackgroundResource[] = [];
  private readonly elsewhere: ShownElsewhere;
  private readonly stopFollowing: Disposer;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(runtime: AppRuntime) {
    const { panes, windowId } = runtime;
    const elsewhere = new ShownElsewhere(windowId, () => viewedIds(runtime));
    this.elsewhere = elsewhere;
    this.stopFollowing = reaction(
      () => {
        // The tabs of a space come a moment after it.
        const hasTabs = panes.openScope === panes.scopeKey;
        const running = hasTabs ? paneBackgroundResources(listBackgroundResources(runtime)) : [];
        return running.filter(({ resourceId }) => !elsewhere.has(resourceId));
      },
      (resources) => this.show(resources),
      { equals: compareStructural, fireImmediately: true },
    );
  }

  close() {
    this.stopFollowing();
    this.elsewhere.close();
    clearTimeout(this.timer);
  }

  @action private show(resources: readonly PaneBackgroundResource[]) {
    const shown = new Set(this.resources.map(({ resourceId }) => resourceId));
    const known = resources.filter(({ resourceId }) => shown.has(resourceId));
    this.resources = known;
    clearTimeout(this.timer);
    if (known.length === resources.length) return;
    this.timer = setTimeout(
      action(() => {
        this.resources = resources;
      }),
      newcomerMs,
    );
  }
}
