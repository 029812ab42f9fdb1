import { action, compareStructural, observable, observableRef, reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import {
  listBackgroundResources,
  type PaneBackgroundResource,
  paneBackgroundResources,
  sessionIdsOf,
  viewedIds,
} from "./background-resources.ts";
import { ShownElsewhere } from "./shown-elsewhere.ts";

/** A shell comes a moment before its tab, and goes a moment after it. */
const newcomerMs = 1000;

/** What goes on without a tab. */
export class BackgroundSessions {
  @observableRef accessor resources: readonly PaneBackgroundResource[] = [];
  private readonly elsewhere: ShownElsewhere;
  /** Their tabs were dragged away, and no window has told of them yet: a new one takes seconds to open. */
  private readonly departed = observable.set<string>();
  private readonly disposers = new Disposers();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(runtime: AppRuntime) {
    const { panes, windowId } = runtime;
    const elsewhere = new ShownElsewhere(windowId, () => viewedIds(runtime));
    this.elsewhere = elsewhere;
    const awayIds = () => panes.tabStores.flatMap(({ awayTabs }) => sessionIdsOf(awayTabs));
    const followDeparted = reaction(
      () => {
        const away = awayIds();
        const isSettled = (id: string) => elsewhere.has(id) || viewedIds(runtime).includes(id);
        return [...new Set([...away, ...[...this.departed].filter((id) => !isSettled(id))])];
      },
      (ids) => this.departed.replace(ids),
      { equals: compareStructural },
    );
    const followResources = reaction(
      () => {
        // The tabs of a space come a moment after it.
        const hasTabs = panes.openScope === panes.scopeKey;
        const running = hasTabs ? paneBackgroundResources(listBackgroundResources(runtime)) : [];
        return running.filter(
          ({ resourceId }) => !elsewhere.has(resourceId) && !this.departed.has(resourceId),
        );
      },
      (resources) => this.show(resources),
      { equals: compareStructural, fireImmediately: true },
    );
    this.disposers.add(followDeparted, followResources);
  }

  close() {
    this.disposers.dispose();
    this.elsewhere.close();
    clearTimeout(this.timer);
  }

  isShownElsewhere(id: string): boolean {
    return this.elsewhere.has(id);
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
