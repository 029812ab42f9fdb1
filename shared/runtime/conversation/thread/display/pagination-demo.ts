/*
 * Holds a pretended state of loading older pages, once for the conversation and once for the steps
 * of a reply. The two observable choices are the only state, and the getters derive their answers
 * from them. Both begin at "off", for which each getter gives null.
 */
import { msg } from "@lingui/core/macro";
import { action, observable } from "mobx";
import { translate } from "../../../../locale/i18n.ts";
import type { BoundaryStatus } from "../history/paginators.ts";

/**
 * These are descriptors and not finished strings: rootLabel translates its entry when it is read.
 */
export const rootPaginationDemoLabels = {
  off: msg`Root: live`,
  "idle-has-more": msg`Root: has more`,
  "idle-at-top": msg`Root: at top`,
  loading: msg`Root: loading`,
  error: msg`Root: error`,
};

export const activityPaginationDemoLabels = {
  off: msg`Nested: live`,
  collapsed: msg`Nested: collapsed`,
  loading: msg`Nested: loading`,
  "idle-has-more": msg`Nested: has more`,
  "idle-done": msg`Nested: done`,
  error: msg`Nested: error`,
};

/**
 * The keys of the tables are the allowed states. A new state also needs a look at the getters,
 * since hasMoreAbove takes every state but "off" and "idle-at-top" for one with more pages.
 */
export type RootPaginationDemo = keyof typeof rootPaginationDemoLabels;
export type ActivityPaginationDemo = keyof typeof activityPaginationDemoLabels;

/** What the developer panel says of older pages. Its answers are null while it leaves that to the history. */
export class PaginationDemo {
  @observable accessor root: RootPaginationDemo = "off";
  /** For the steps of one reply. */
  @observable accessor activity: ActivityPaginationDemo = "off";

  get rootLabel(): string | null {
    return this.root === "off" ? null : translate(rootPaginationDemoLabels[this.root]);
  }

  get hasMoreAbove(): boolean | null {
    return this.root === "off" ? null : this.root !== "idle-at-top";
  }

  get loadingOlder(): boolean | null {
    return this.root === "off" ? null : this.root === "loading";
  }

  get olderLoadFailed(): boolean | null {
    return this.root === "off" ? null : this.root === "error";
  }

  get hasMoreActivity(): boolean | null {
    const { activity } = this;
    // "loading" and "error" count as having more, because the page in question is still to come.
    return activity === "off" ? null : activity !== "idle-done" && activity !== "collapsed";
  }

  get activityStatus(): BoundaryStatus | null {
    const { activity } = this;
    if (activity === "off") return null;
    // "collapsed", "idle-has-more" and "idle-done" all become "idle"; hasMoreActivity sets the
    // second apart.
    return activity === "loading" || activity === "error" ? activity : "idle";
  }

  @action clear() {
    this.root = this.activity = "off";
  }
}
