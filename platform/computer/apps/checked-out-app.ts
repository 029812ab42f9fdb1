import { dirname, join } from "node:path";
import type { AppEvent, WantedComponent } from "#shared/types/app-preview.ts";
import { WatchedTree } from "../files/watched-tree.ts";
import type { Component } from "./component.ts";
import { RunningApp } from "./running-app.ts";

/** What changes within this time is built at once, but for the first change after a pause. */
const buildEveryMs = 700;

/** Nothing in here is part of what is built, or changes by itself. */
const excludes = new Set([".git", "node_modules"]);

/** Of what git keeps: each commit writes beside these. */
const gitExcludes = new Set(["hooks", "info", "lfs", "logs", "modules", "objects"]);

/** Many files that change at once are told of together. */
const tellEveryMs = 100;

/** An app that is being built: its parts follow its files. */
export class CheckedOutApp extends RunningApp {
  private readonly trees: readonly WatchedTree[];
  private lastBuildAt = Number.NEGATIVE_INFINITY;
  /** Until all is built. */
  private timer: NodeJS.Timeout | null = null;
  private tellTimer: NodeJS.Timeout | null = null;
  private hasNews = false;

  constructor(
    private readonly appId: string,
    folder: string,
    private readonly tell: (event: AppEvent) => void,
    open: (wanted: WantedComponent) => Component,
  ) {
    super(folder, open);
    this.trees = [
      new WatchedTree(folder, excludes, ({ path }) => {
        const isConfig = dirname(path) === folder && path.endsWith("/tovane.config.ts");
        if (isConfig) this.tell({ type: "app.config-changed", appId });
        else this.buildSoon();
        this.tellSoon();
      }),
      new WatchedTree(join(folder, ".git"), gitExcludes, () => this.tellSoon()),
    ];
    for (const tree of this.trees) void tree.open();
  }

  override async close(): Promise<void> {
    if (this.timer) clearTimeout(this.timer);
    if (this.tellTimer) clearTimeout(this.tellTimer);
    for (const tree of this.trees) tree.close();
    await super.close();
  }

  private tellSoon() {
    if (this.isClosed) return;
    this.tellTimer ??= setTimeout(() => {
      this.tellTimer = null;
      this.tell({ type: "app.files-changed", appId: this.appId });
    }, tellEveryMs);
  }

  private buildSoon() {
    this.hasNews = this.components.size > 0;
    if (!this.hasNews || this.isClosed) return;
    const wait = Math.max(0, this.lastBuildAt + buildEveryMs - performance.now());
    this.timer ??= setTimeout(async () => {
      this.lastBuildAt = performance.now();
      this.hasNews = false;
      for (const component of this.components.values()) this.build(component);
      await this.lastBuild;
      this.timer = null;
      if (this.hasNews) this.buildSoon();
    }, wait);
  }
}
