import { dirname, join } from "node:path";
import type { AppEvent, WantedComponent } from "#shared/types/app-preview.ts";
import { WatchedTree } from "../files/watched-tree.ts";
import type { Component } from "./component.ts";

/** What changes within this time is built at once, but for the first change after a pause. */
const buildEveryMs = 700;

/** Nothing in here is part of what is built, or changes by itself. */
const excludes = new Set([".git", "node_modules"]);

/** Of what git keeps: each commit writes beside these. */
const gitExcludes = new Set(["hooks", "info", "lfs", "logs", "modules", "objects"]);

/** Many files that change at once are told of together. */
const tellEveryMs = 100;

/** An app whose files lie on this computer. It follows them, and keeps those of its parts running that are wanted. */
export class CheckedOutApp {
  private readonly components = new Map<string, Component>();
  private readonly trees: readonly WatchedTree[];
  /** Builds come one after the other: the newest files have the last word. */
  private lastBuild: Promise<void> = Promise.resolve();
  private lastBuildAt = 0;
  /** Until all is built. */
  private timer: NodeJS.Timeout | null = null;
  private tellTimer: NodeJS.Timeout | null = null;
  private hasNews = false;
  private isClosed = false;

  constructor(
    private readonly appId: string,
    readonly folder: string,
    private readonly tell: (event: AppEvent) => void,
    private readonly open: (wanted: WantedComponent) => Component,
  ) {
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

  /** Settles once all that had to end has ended. */
  async set(wanted: WantedComponent[]): Promise<void> {
    const known = new Set(wanted.map((component) => JSON.stringify(component)));
    const ending = [...this.components.values()].filter(({ wanted }) => {
      return !known.has(JSON.stringify(wanted));
    });
    for (const { wanted } of ending) this.components.delete(wanted.id);
    await Promise.all(ending.map((component) => component.close()));
    if (this.isClosed) return;
    for (const component of wanted) {
      if (this.components.has(component.id)) continue;
      const opened = this.open(component);
      this.components.set(component.id, opened);
      this.build(opened);
    }
  }

  find(componentId: string): Component | undefined {
    return this.components.get(componentId);
  }

  async close(): Promise<void> {
    this.isClosed = true;
    if (this.timer) clearTimeout(this.timer);
    if (this.tellTimer) clearTimeout(this.tellTimer);
    for (const tree of this.trees) tree.close();
    await this.set([]);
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
    const wait = Math.max(0, this.lastBuildAt + buildEveryMs - Date.now());
    this.timer ??= setTimeout(async () => {
      this.lastBuildAt = Date.now();
      this.hasNews = false;
      for (const component of this.components.values()) this.build(component);
      await this.lastBuild;
      this.timer = null;
      if (this.hasNews) this.buildSoon();
    }, wait);
  }

  private build(component: Component) {
    this.lastBuild = this.lastBuild
      .then(() => component.build())
      .catch((error: Error) => console.error(`"${component.wanted.name}" can't be built:`, error));
  }
}
