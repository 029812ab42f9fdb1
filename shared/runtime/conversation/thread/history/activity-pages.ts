/*
 * Decides which pages of older segments are subscribed for the expanded replies, and reports how
 * their loading stands. Expanding a reply gives it a window, the window yields page ends, and
 * those become the keys that `watch` hands to the paginator. Growing a window or collapsing a
 * reply changes the computed keys, and the reaction passes the change on. Until `watch` has run,
 * and after its disposer, there is no paginator: statuses are then idle and a retry does nothing.
 */
import { action, compareStructural, computed, observable, observableRef, reaction } from "mobx";
import { ACTIVITY_PAGE_SIZE } from "../../../../sync/definitions/heads.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { BucketPaginator } from "../../../ground/sync/bucket-paginator.ts";
import type { Thread } from "../thread.ts";
import {
  activityPageOf,
  lastActivityPage,
  lastOrderOfActivityPage,
  messageActivityPageKey,
} from "./page-keys.ts";
import { type BoundaryStatus, createPaginator } from "./paginators.ts";
import { RecencyScrollWindow } from "./recency-scroll-window.ts";

interface Activity {
  window: RecencyScrollWindow;
  /** As it was at the expansion; the message may have grown since. */
  lastPage: number;
}

/** The older segments of long replies. They are subscribed page by page, while a reply is expanded. */
export class ActivityPages {
  readonly expandedIds = observable.set<string>();
  /** Outlast a collapse, so that a reply opens again as far as it was. */
  private readonly activities = observable.map<string, Activity>({}, { deep: false });
  @observableRef private accessor paginator: BucketPaginator | null = null;

  constructor(private readonly thread: Thread) {}

  /** `budget` is the number of pages that may be subscribed. */
  watch(budget: () => number): Disposer {
    const paginator = createPaginator(this.thread.runtime, "threadActivity");
    this.setPaginator(paginator);
    // Over budget, the keys at the front are dropped: with 7 keys and a budget of 5 the slice
    // starts at 2. Keys follow the order of expansion, so the replies opened first lose their
    // pages first. `Math.max` keeps a budget above the key count from becoming a negative index,
    // which would count from the end.
    const stop = reaction(
      () => this.keys.slice(Math.max(0, this.keys.length - budget())),
      (keys) => paginator.setActive(keys, keys.length),
      { fireImmediately: true, equals: compareStructural },
    );
    return () => {
      // The reaction ends first, so that it can't set keys on a paginator that is already
      // disposed.
      stop();
      paginator.dispose();
      this.setPaginator(null);
    };
  }

  @action clear() {
    this.expandedIds.clear();
    // Unlike a collapse, this forgets the windows too, and a reply expanded later starts from a
    // new one.
    this.activities.clear();
  }

  @action expand(messageId: string, segmentCount: number) {
    this.expandedIds.add(messageId);
    const lastPage = lastActivityPage(segmentCount);
    // A reply without older pages is still marked as expanded, but gets no window, and therefore
    // no keys.
    if (lastPage === null) return;
    const window =
      this.windowOf(messageId) ??
      new RecencyScrollWindow(ACTIVITY_PAGE_SIZE, (order) =>
        lastOrderOfActivityPage(activityPageOf(order)),
      );
    // The window is kept from an earlier expansion if there was one, while the last page is always
    // set from the present count.
    this.activities.set(messageId, { window, lastPage });
  }

  @action collapse(messageId: string) {
    this.expandedIds.delete(messageId);
  }

  windowOf(messageId: string): RecencyScrollWindow | undefined {
    return this.activities.get(messageId)?.window;
  }

  /** The least order among the pages that were asked for. */
  oldestOrder(messageId: string): number | null {
    return this.windowOf(messageId)?.coveredOldest(this.newestOrder(messageId), 0) ?? null;
  }

  loadOlder(messageId: string) {
    this.windowOf(messageId)?.grow(this.newestOrder(messageId), 0);
  }

  boundaryStatus(messageId: string): BoundaryStatus {
    const statuses = this.keysOf(messageId).map((key) => this.paginator?.statusFor(key));
    // Pending outranks an error, so a page that is still loading hides the failure of another. No
    // keys at all gives idle.
    if (statuses.includes("pending")) return "loading";
    return statuses.includes("error") ? "error" : "idle";
  }

  async retry(messageId: string): Promise<void> {
    const keys = this.keysOf(messageId);
    // Takes the first page that failed. If none did, the last key is retried.
    const key = keys.find((held) => this.paginator?.statusFor(held) === "error") ?? keys.at(-1);
    if (key) await this.paginator?.retry(key);
  }

  @computed private get keys(): string[] {
    return [...this.expandedIds].flatMap((messageId) => this.keysOf(messageId));
  }

  private keysOf(messageId: string): string[] {
    const ends = this.windowOf(messageId)?.pageEnds(this.newestOrder(messageId), 0) ?? [];
    return ends.map((end) => messageActivityPageKey(messageId, activityPageOf(end)));
  }

  /** Null while the message is collapsed, or has no older segments. */
  private newestOrder(messageId: string): number | null {
    const activity = this.activities.get(messageId);
    if (!activity || !this.expandedIds.has(messageId)) return null;
    // The higher page wins: if the last page was 2 at the expansion and the present count leads to
    // page 3, the orders run to the end of page 3. If the row is missing or its count is lower,
    // the page from the expansion holds, so the newest end never moves back below it.
    const count = this.thread.view.messages.findLast(({ id }) => id === messageId)?.segment_count;
    return lastOrderOfActivityPage(Math.max(activity.lastPage, lastActivityPage(count ?? 0) ?? 0));
  }

  @action private setPaginator(paginator: BucketPaginator | null) {
    this.paginator = paginator;
  }
}
