import { action, computed, observableRef } from "mobx";
import type { CurrentDeviceSnapshot } from "../../types/computer-line.ts";
import type { RuntimeModule } from "../ground/stores/runtime-module.ts";

const nothing: Required<CurrentDeviceSnapshot> = {
  sequence: 0,
  generatedAt: 0,
  terminals: [],
  desktops: [],
  browser: { status: "unavailable", windows: [] },
  setup: null,
};

/** What runs on this device right now, as its daemon sees it, which is sooner than its rows come. */
export class CurrentDeviceStateStore implements RuntimeModule {
  /** "waiting" while the daemon is there and has not told yet. */
  @observableRef accessor status: "idle" | "waiting" | "ready" = "idle";
  @observableRef private accessor snapshot = nothing;

  init() {}

  close() {
    this.clear();
  }

  get hasSnapshot(): boolean {
    return this.status === "ready";
  }

  get isWaiting(): boolean {
    return this.status === "waiting";
  }

  get sequence() {
    return this.snapshot.sequence;
  }

  get generatedAt() {
    return this.snapshot.generatedAt;
  }

  get terminals() {
    return this.snapshot.terminals;
  }

  get desktops() {
    return this.snapshot.desktops;
  }

  get browser() {
    return this.snapshot.browser;
  }

  get setup() {
    return this.snapshot.setup;
  }

  @computed get liveBrowserTabs() {
    return this.browser.windows.flatMap(({ tabs }) => tabs);
  }

  @computed get liveBrowserTabIds(): ReadonlySet<string> {
    return new Set(this.liveBrowserTabs.map(({ browserTabId }) => browserTabId));
  }

  @action beginWaiting() {
    this.status = "waiting";
    this.snapshot = nothing;
  }

  @action applySnapshot(snapshot: CurrentDeviceSnapshot) {
    if (snapshot.sequence < this.sequence) return;
    this.status = "ready";
    this.snapshot = { ...nothing, ...snapshot };
  }

  @action clear() {
    this.status = "idle";
    this.snapshot = nothing;
  }
}
