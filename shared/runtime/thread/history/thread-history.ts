import { action, compareStructural, computed, observable, observableRef, reaction } from "mobx";
import { ROOT_PAGE_SIZE } from "../../../sync/definitions/heads.ts";
import type { Disposer } from "../../disposers.ts";
import type { BucketPaginator } from "../../sync/bucket-paginator.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";
import { ActivityPages } from "./activity-pages.ts";
import { ThreadHistorySync } from "./history-sync.ts";
import { loadThroughMessage, loadThroughSegment, type OpenTarget } from "./open-target.ts";
import {
  alignRootPage,
  MAX_ROOT_PAGE_KEYS,
  threadRootPageKey,
  turnsOfRootPage,
} from "./page-keys.ts";
import { PageReader, type PageResult } from "./page-reader.ts";
import { type BoundaryStatus, createPaginator } from "./paginators.ts";
import { RecencyScrollWindow } from "./recency-scroll-window.ts";

export interface TurnBounds {
  oldest_turn_order?: unknown;
  newest_turn_order?: unknown;
}

/**
 * Decides which pages of a thread are subscribed and read: the newest ten turns at first, and more as
 * the reader scrolls up. Each page is read by itself, so that none costs more for those before it.
 */
export class ThreadHistory {
  readonly rootWindow = new RecencyScrollWindow(ROOT_PAGE_SIZE);
  readonly activity: ActivityPages;
  readonly sync: ThreadHistorySync;
  @observable accessor oldestTurnOrder: number | null = null;
  @observable accessor newestTurnOrder: number | null = null;
  /** The newest page has been read, and is not just empty because it has yet to come. */
  @observable accessor hydrated = false;
  @observable accessor openTargetReady = true;

  /** Until the thread's row has been looked for, nobody knows which page is the newest. */
  @observable private accessor hasBounds = false;
  @observable private accessor cutCount = 0;
  /** The ends of the pages whose messages are in the view. */
  private readonly shownPages = observable.set<number>();
  private readonly readers = new Map<number, PageReader>();
  @observableRef private accessor paginator: BucketPaginator | null = null;

  constructor(private readonly thread: Thread) {
    this.activity = new ActivityPages(thread);
    this.sync = new ThreadHistorySync(thread);
  }

  get isWatching(): boolean {
    return this.paginator !== null;
  }

  get hasServerContent(): boolean {
    return this.newestTurnOrder !== null;
  }

  /** False once the reader has gone back by more pages than may be held. */
  get hasNewestPage(): boolean {
    return this.readPageEnds[0] === this.newestPageEnd;
  }

  get newestPageStatus() {
    return this.statusOf(this.pageEnds[0]);
  }

  get oldestPageStatus() {
    return this.statusOf(this.pageEnds.at(-1));
  }

  @computed get loadingOlder(): boolean {
    const oldestEnd = this.pageEnds.at(-1);
    if (oldestEnd === undefined || !this.rootWindow.hasScrolledOlder) return false;
    return this.oldestPageStatus !== "error" && !this.shownPages.has(oldestEnd);
  }

  @computed get hasMoreAbove(): boolean {
    const covered = this.rootWindow.coveredOldest(this.newestTurnOrder, this.oldestTurnOrder);
    return (covered !== null && covered > Number(this.oldestTurnOrder)) || this.loadingOlder;
  }

  get rootBoundaryStatus(): BoundaryStatus {
    if (this.oldestPageStatus === "error") return "error";
    return this.loadingOlder ? "loading" : "idle";
  }

  newestRootWatchKey(threadId: string): string | null {
    const newest = this.newestTurnOrder;
    return newest === null ? null : threadRootPageKey(threadId, alignRootPage(newest));
  }

  @action setupWatch(): Disposer {
    const { runtime } = this.thread;
    const paginator = createPaginator(runtime, "threadDetail", (key) => key === this.liveTurnKey);
    this.paginator = paginator;
    this.hydrated = false;
    const disposers = [
      reaction(
        () => ({ subscribed: this.pageEnds, read: this.readPageEnds }),
        ({ subscribed, read }) => {
          paginator.setActive(
            subscribed.map((end) => this.keyOf(end)),
            MAX_ROOT_PAGE_KEYS,
          );
          this.readPages(read);
        },
        { fireImmediately: true, equals: compareStructural },
      ),
      this.activity.watch(() => MAX_ROOT_PAGE_KEYS - this.pageEnds.length),
      this.sync.setupLocalCopyRestore(),
      this.sync.setupServerDeleteReaction(),
    ];
    return action(() => {
      for (const dispose of disposers) dispose();
      this.readPages([]);
      paginator.dispose();
      this.paginator = null;
    });
  }

  @action clear() {
    this.rootWindow.reset();
    this.activity.clear();
    this.sync.clear();
    this.shownPages.clear();
    this.oldestTurnOrder = null;
    this.newestTurnOrder = null;
    this.hasBounds = false;
    this.hydrated = false;
    this.openTargetReady = true;
  }

  /** Takes the bounds from the thread's row; without a row, or numbers in it, they stay. */
  @action setTurnBounds(row: TurnBounds | undefined) {
    const { oldest_turn_order: oldest, newest_turn_order: newest } = row ?? {};
    const previous = this.newestTurnOrder;
    const hadPage = previous !== null || (this.hasBounds && this.thread.view.messages.length > 0);
    this.hasBounds = true;
    if (typeof oldest === "number") {
      this.oldestTurnOrder = Math.min(oldest, this.oldestTurnOrder ?? oldest);
    }
    if (typeof newest !== "number" || newest === previous) return;
    this.newestTurnOrder = newest;

    const skipsPage = alignRootPage(newest) - alignRootPage(previous ?? 1) > ROOT_PAGE_SIZE;
    if (previous !== null && newest < previous) {
      // An edit has cut the thread short.
      this.cutCount++;
      const cut = this.thread.view.messages.filter(({ turn_order }) => Number(turn_order) > newest);
      this.sync.dropGone(cut.map(({ id }) => id));
    } else if (hadPage && skipsPage && this.openTargetReady) {
      // What is shown would be followed by a gap. A message sent from here may have got its turn in
      // that gap; one that still has none comes back with the newest page.
      this.showNewestPages(1);
      this.thread.view.clearPendingUserMessages();
    } else if (hadPage) {
      // The reply to the last turn of a page may still be under way when the next page begins.
      this.rootWindow.keep(previous ?? 1);
    }
  }

  async loadOlder(): Promise<void> {
    if (this.rootBoundaryStatus !== "idle") return;
    this.rootWindow.grow(this.newestTurnOrder, this.oldestTurnOrder);
  }

  fillViewportIfNeeded(): Promise<void> {
    return this.loadOlder();
  }

  retryNewestPage(): Promise<void> {
    return this.retryPage(this.pageEnds[0]);
  }

  retryOldestPage(): Promise<void> {
    return this.retryPage(this.pageEnds.at(-1));
  }

  @action resetToNewestWindow() {
    if (this.rootWindow.hasScrolledOlder) this.showNewestPages(1);
  }

  @action releasePagesBefore(turnOrder: number) {
    const count = Math.max(1, this.pageEnds.filter((end) => end >= turnOrder).length);
    if (this.pageEnds.length > count) this.showNewestPages(count);
  }

  reachTurn(turnOrder: number) {
    const turnCount = (this.newestTurnOrder ?? turnOrder) - turnOrder + 1;
    const pageCount = Math.min(Math.ceil(turnCount / ROOT_PAGE_SIZE), MAX_ROOT_PAGE_KEYS);
    this.rootWindow.reach(turnOrder, pageCount);
  }

  seedSavedMessages(messages: readonly ThreadMessage[]) {
    this.thread.view.setCanonicalRows(messages);
  }

  expandActivity(messageId: string, segmentCount: number) {
    this.activity.expand(messageId, segmentCount);
  }

  collapseActivity(messageId: string) {
    this.activity.collapse(messageId);
  }

  hasMoreActivity(messageId: string): boolean {
    return (this.activity.oldestOrder(messageId) ?? 0) > 0;
  }

  async loadOlderActivity(messageId: string): Promise<void> {
    this.activity.loadOlder(messageId);
  }

  activityBoundaryStatus(messageId: string): BoundaryStatus {
    return this.activity.boundaryStatus(messageId);
  }

  retryActivityPage(messageId: string): Promise<void> {
    return this.activity.retry(messageId);
  }

  activityPageCount(messageId: string): number {
    return this.activity.windowOf(messageId)?.pageCount ?? 0;
  }

  resetActivityWindow(messageId: string) {
    this.activity.windowOf(messageId)?.reset();
  }

  async prepareOpenTarget(target?: OpenTarget | null): Promise<void> {
    const { messageId, turnOrder, segmentId, segmentOrder } = target ?? {};
    this.setOpenTargetReady(!messageId);
    if (!messageId) return;
    try {
      // A tab names its target as it is made, and starts its thread right afterwards.
      await Promise.resolve();
      await this.ensureLoadedThrough(messageId, turnOrder);
      if (segmentId || typeof segmentOrder === "number") {
        await this.ensureSegmentLoaded(messageId, segmentId, segmentOrder);
      }
    } finally {
      this.setOpenTargetReady(true);
    }
  }

  ensureLoadedThrough(messageId: string, turnOrder?: number | null): Promise<void> {
    return loadThroughMessage(this.thread, messageId, turnOrder);
  }

  ensureSegmentLoaded(messageId: string, segmentId?: string | null, order?: number | null) {
    return loadThroughSegment(this.thread, messageId, segmentId, order);
  }

  /** Newest first. Of too many pages the oldest stay, since that is where the reader is. */
  @computed private get pageEnds(): number[] {
    const ends = this.rootWindow.pageEnds(this.newestTurnOrder, this.oldestTurnOrder);
    return ends.slice(-MAX_ROOT_PAGE_KEYS);
  }

  /** A thread without turns has no page to subscribe, but may have messages that wait for one. */
  private get readPageEnds(): number[] {
    return this.hasBounds && this.pageEnds.length === 0 ? [ROOT_PAGE_SIZE] : this.pageEnds;
  }

  @computed private get newestPageEnd(): number {
    return alignRootPage(this.newestTurnOrder ?? 1);
  }

  private get liveTurnKey(): string | null {
    const { messages, activeTurnUserMessageId } = this.thread.view;
    if (!activeTurnUserMessageId) return null;
    const turnOrder = messages.findLast(({ id }) => id === activeTurnUserMessageId)?.turn_order;
    return turnOrder ? this.keyOf(alignRootPage(turnOrder)) : null;
  }

  private keyOf(pageEnd: number): string {
    return threadRootPageKey(this.thread.threadId, pageEnd);
  }

  private statusOf(pageEnd: number | undefined) {
    return pageEnd === undefined ? null : (this.paginator?.statusFor(this.keyOf(pageEnd)) ?? null);
  }

  private async retryPage(pageEnd: number | undefined): Promise<void> {
    if (pageEnd !== undefined) await this.paginator?.retry(this.keyOf(pageEnd));
  }

  private readPages(pageEnds: readonly number[]) {
    const { runtime, threadId } = this.thread;
    for (const [end, reader] of this.readers) {
      if (pageEnds.includes(end)) continue;
      reader.stop();
      this.readers.delete(end);
      this.shownPages.delete(end);
    }
    for (const end of pageEnds.filter((end) => !this.readers.has(end))) {
      const conditions = () => ({
        isNewest: end === this.newestPageEnd,
        status: this.statusOf(end),
        expandedIds: [...this.activity.expandedIds],
        cutCount: this.cutCount,
      });
      const apply = (result: PageResult) => this.applyPage(end, result);
      this.readers.set(end, new PageReader(runtime.db, threadId, end, conditions, apply));
    }
  }

  private applyPage(pageEnd: number, { messages, conditions }: PageResult) {
    if (messages.length === 0 && conditions.status === "pending") return;
    const goneIds = conditions.status === "ready" ? this.idsMissingFrom(pageEnd, messages) : [];
    // An edit takes all later turns along, so a page that still follows the tables learns of it first.
    if (goneIds.length > 0) this.cutCount++;
    this.shownPages.add(pageEnd);
    if (pageEnd === this.readPageEnds[0]) this.hydrated = true;
    this.sync.dropGone(goneIds);
    this.sync.syncMessages(messages);
  }

  private idsMissingFrom(pageEnd: number, page: readonly ThreadMessage[]): string[] {
    return this.thread.view.canonicalRows
      .filter(({ turn_order }) => alignRootPage(turn_order ?? 0) === pageEnd)
      .map(({ id }) => id)
      .filter((id) => !page.some((message) => message.id === id));
  }

  private showNewestPages(count: number) {
    this.rootWindow.reset();
    this.rootWindow.keep(this.newestPageEnd - (count - 1) * ROOT_PAGE_SIZE);
    this.thread.view.trimSavedToTurnOrders(new Set(this.readPageEnds.flatMap(turnsOfRootPage)));
  }

  @action private setOpenTargetReady(isReady: boolean) {
    this.openTargetReady = isReady;
  }
}
