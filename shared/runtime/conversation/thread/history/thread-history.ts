import {
  action,
  compareStructural,
  computed,
  computedStruct,
  observable,
  observableRef,
  reaction,
} from "mobx";
import { ROOT_PAGE_SIZE } from "../../../../sync/definitions/heads.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { BucketPaginator } from "../../../ground/sync/bucket-paginator.ts";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";
import { ActivityPages } from "./activity-pages.ts";
import { ThreadHistorySync } from "./history-sync.ts";
import {
  loadAroundTurn,
  loadThroughMessage,
  loadThroughSegment,
  type OpenTarget,
} from "./open-target.ts";
import { alignRootPage, maxPageKeys, threadRootPageKey, turnsOfRootPage } from "./page-keys.ts";
import { PageReader, type PageResult } from "./page-reader.ts";
import { type BoundaryStatus, createPaginator } from "./paginators.ts";
import { RootWindow } from "./root-window.ts";

export interface TurnBounds {
  oldest_turn_order?: unknown;
  newest_turn_order?: unknown;
}

/** Turns that are missing between two that are shown. */
export interface HistoryGap {
  /** The last turn before it. */
  after: number;
  /** The first turn behind it. */
  before: number;
}

/**
 * Decides which pages of a thread are subscribed and read: the newest ten turns at first, and more as
 * the reader scrolls, or around a message that is looked for. Each page is read by itself, so that none
 * costs more for the others.
 */
export class ThreadHistory {
  readonly rootWindow = new RootWindow();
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
  /** The ends of the pages around the turn that is being looked for. */
  @observableRef private accessor soughtPages: readonly number[] = [];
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

  get newestPageStatus() {
    return this.statusOf(this.pageEnds[0]);
  }

  get oldestPageStatus() {
    return this.statusOf(this.pageEnds.at(-1));
  }

  @computed get loadingOlder(): boolean {
    const oldestEnd = this.pageEnds.at(-1);
    if (oldestEnd === undefined || this.pageEnds.length === 1) return false;
    return this.oldestPageStatus !== "error" && !this.shownPages.has(oldestEnd);
  }

  @computed get hasMoreAbove(): boolean {
    return this.nextOlderPage !== null || this.loadingOlder;
  }

  /** Oldest first. */
  @computedStruct get gaps(): HistoryGap[] {
    const shown = [...this.shownPages].sort((a, b) => a - b);
    return shown.flatMap((end, index) => {
      const next = shown[index + 1] ?? 0;
      return next - end > ROOT_PAGE_SIZE ? { after: end, before: next - ROOT_PAGE_SIZE + 1 } : [];
    });
  }

  /** A turn is being looked for that was not there. */
  @computed get isSeeking(): boolean {
    return this.soughtPages.some(
      (end) =>
        this.pageEnds.includes(end) && !this.shownPages.has(end) && this.statusOf(end) !== "error",
    );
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
            maxPageKeys,
          );
          this.readPages(read);
        },
        { fireImmediately: true, equals: compareStructural },
      ),
      this.activity.watch(() => maxPageKeys - this.pageEnds.length),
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
    this.rootWindow.releaseBefore(Infinity);
    this.soughtPages = [];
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
    } else if (hadPage) {
      const isReadingAbove = this.thread.display.scroll.followUnpinned || !this.openTargetReady;
      // The reply to the last turn of a page may still be under way when the next page begins.
      if (!skipsPage || isReadingAbove) this.holdPages(alignRootPage(previous ?? 1));
      else this.resetToNewestWindow();
      // A message sent from here may have got its turn in the gap; one that still has none comes back
      // with the newest page.
      if (skipsPage) this.thread.view.clearPendingUserMessages();
    }
  }

  async loadOlder(): Promise<void> {
    const { nextOlderPage } = this;
    if (this.rootBoundaryStatus === "idle" && nextOlderPage) this.holdPages(nextOlderPage);
  }

  /** Loads the page at one edge of a gap. */
  narrowGap({ after, before }: HistoryGap, isReadFromBelow: boolean) {
    this.holdPages(isReadFromBelow ? before - 1 : after + ROOT_PAGE_SIZE);
  }

  gapStatus({ after, before }: HistoryGap): BoundaryStatus {
    return this.failedPageIn(after, before) === undefined ? "loading" : "error";
  }

  retryGap({ after, before }: HistoryGap): Promise<void> {
    return this.retryPage(this.failedPageIn(after, before));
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

  resetToNewestWindow() {
    this.rootWindow.releaseBefore(Infinity);
    this.trimView();
  }

  @action releasePagesBefore(turnOrder: number) {
    const { length } = this.pageEnds;
    this.rootWindow.releaseBefore(turnOrder);
    if (this.pageEnds.length < length) this.trimView();
  }

  /** Keeps only what leads up to the end without a gap. */
  releaseBeforeGaps() {
    this.releasePagesBefore(this.gaps.at(-1)?.before ?? 0);
  }

  /** Loads the page with a turn and those beside it, but none on the way there. */
  @action reachTurn(turnOrder: number) {
    const end = alignRootPage(turnOrder);
    const around = [end, end - ROOT_PAGE_SIZE, end + ROOT_PAGE_SIZE];
    this.soughtPages = around.filter((page) => page > 0);
    this.holdPages(...this.soughtPages);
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

  ensureStartLoaded(): Promise<void> {
    return loadAroundTurn(this, this.oldestTurnOrder ?? 1);
  }

  ensureSegmentLoaded(messageId: string, segmentId?: string | null, order?: number | null) {
    return loadThroughSegment(this.thread, messageId, segmentId, order);
  }

  /** Newest first. */
  @computedStruct private get pageEnds(): number[] {
    return this.rootWindow.pageEnds(this.newestTurnOrder, this.oldestTurnOrder);
  }

  private get nextOlderPage(): number | null {
    return this.rootWindow.nextOlder(this.newestTurnOrder, this.oldestTurnOrder);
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
        returnCount: runtime.instant.returnCount,
      });
      const apply = (result: PageResult) => this.applyPage(end, result);
      this.readers.set(end, new PageReader(runtime.db, threadId, end, conditions, apply));
    }
  }

  private applyPage(pageEnd: number, { messages, conditions }: PageResult) {
    const { isNewest, status } = conditions;
    const isMissing = status === "pending" || (status === "error" && !isNewest);
    if (messages.length === 0 && isMissing) return;
    const goneIds = status === "ready" ? this.idsMissingFrom(pageEnd, messages) : [];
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

  private failedPageIn(after: number, before: number): number | undefined {
    return this.pageEnds.find(
      (end) => end > after && end < before && this.statusOf(end) === "error",
    );
  }

  @action private holdPages(...ends: number[]) {
    if (this.rootWindow.hold(...ends)) this.trimView();
  }

  /** The messages of a page that is no longer read would show between others, and grow old. */
  private trimView() {
    this.thread.view.trimSavedToTurnOrders(new Set(this.readPageEnds.flatMap(turnsOfRootPage)));
  }

  @action private setOpenTargetReady(isReady: boolean) {
    this.openTargetReady = isReady;
  }
}
