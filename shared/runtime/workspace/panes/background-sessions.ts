import { action, compareStructural, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import {
  listBackgroundResources,
  type PaneBackgroundResource,
  paneBackgroundResources,
} from "./background-resources.ts";

/** A shell comes a moment before its tab, and goes a moment after it. */
const newcomerMs = 1000;

/** What goes on without a tab of this window. */
export class BackgroundSessions {
  @observableRef accessor resources: readonly PaneBackgroundResource[] = [];
  private readonly stopFollowing: Disposer;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(runtime: AppRuntime) {
    const { panes } = runtime;
    this.stopFollowing = reaction(
      () => {
        // The tabs of a space come a moment after it.
        const hasTabs = panes.openScope === panes.scopeKey;
        return hasTabs ? paneBackgroundResources(listBackgroundResources(runtime)) : [];
      },
      (resources) => this.show(resources),
      { equals: compareStructural, fireImmediately: true },
    );
  }

  close() {
    this.stopFollowing();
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
