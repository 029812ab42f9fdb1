import { action, compareStructural, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import {
  listBackgroundResources,
  type PaneBackgroundResource,
  paneBackgroundResources,
} from "./background-resources.ts";

/** Between a shell and its tab, or the end of both, there is always a moment in which there is only one of them. */
const settleMs = 700;

/** What goes on without a tab of this window. */
export class BackgroundSessions {
  @observableRef accessor resources: readonly PaneBackgroundResource[] = [];
  readonly close: Disposer;

  constructor(runtime: AppRuntime) {
    this.close = reaction(
      // The tabs of a space come a moment after it.
      () =>
        runtime.panes.openScope === runtime.panes.scopeKey
          ? paneBackgroundResources(listBackgroundResources(runtime))
          : [],
      action((resources) => {
        this.resources = resources;
      }),
      { delay: settleMs, equals: compareStructural, fireImmediately: true },
    );
  }
}
