/*
 * Decides whether the body of a thread shows its messages and, if not, what stands in their place.
 * `factsOf` gathers what the history, the list of threads and the sync status know into a flat
 * record, and the pure `bodyViewFor` turns that into one view, from which the other getters
 * follow. Time enters through flags that the watchers begun by `setup` change once a condition has
 * lasted. Without `setup` the loading delay never passes, and a thread that waits for content
 * stays "blank".
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable, reaction } from "mobx";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { whileLasting } from "../lifecycle/while-lasting.ts";
import type { Thread } from "../thread.ts";
import type { ThreadDisplay } from "./thread-display.ts";

export type BodyView = "thread" | "empty" | "loading" | "offline" | "failed" | "blank";

export interface BodyFacts {
  hasRows: boolean;
  hydrated: boolean;
  /** The list of threads says that this one has no messages. */
  preloadedEmpty: boolean;
  emptyStateReady: boolean;
  hasServerContent: boolean;
  hasHistory: boolean;
  newestPageStatus: "pending" | "ready" | "error" | null;
  connected: boolean;
  connecting: boolean;
  hasSynced: boolean;
  delayPassed: boolean;
}

/** A thread that comes sooner than this shows nothing meanwhile. */
export const CONTENT_LOAD_DELAY_MS = 3000;
export const CATCH_UP_DELAY_MS = 2000;
/** A shorter change of the line is none to the reader. */
export const CONNECTION_STABILITY_MS = 2500;

/**
 * The order of the checks is the rule: rows win over everything, and a known empty thread wins
 * over a sync that is still under way. An error is told only once `hydrated` is true; until then
 * the body stays blank. For example, `hasHistory` with `delayPassed` and no line gives "offline",
 * and the same before the delay gives "blank".
 */
export function bodyViewFor(facts: BodyFacts): BodyView {
  const { hydrated, hasServerContent } = facts;
  if (facts.hasRows) return "thread";
  if (isKnownEmpty(facts)) return "empty";
  if (!mayHaveContent(facts)) return hydrated ? "empty" : "blank";
  if (hasServerContent && facts.newestPageStatus === "error") return hydrated ? "failed" : "blank";
  if (!facts.delayPassed) return "blank";
  return facts.connected ? "loading" : "offline";
}

function isKnownEmpty({ preloadedEmpty, hasServerContent, hasHistory }: BodyFacts): boolean {
  return preloadedEmpty && !hasServerContent && !hasHistory;
}

/**
 * One open question is enough to hold back "empty": with no content known, a line that is still
 * connecting or a first sync that has not ended may yet bring messages.
 */
function mayHaveContent(facts: BodyFacts): boolean {
  const { hasServerContent, hasHistory, emptyStateReady, connecting, hasSynced } = facts;
  return hasServerContent || hasHistory || !emptyStateReady || connecting || !hasSynced;
}

/** What the body of a thread shows: never "empty" while its messages are on their way. */
export class ThreadContentLoad {
  /** The empty state has been seen, so the first message need not wait for a first reveal. */
  @observable accessor shownEmpty = false;
  @observable private accessor connectionStable = true;
  @observable private accessor loadingDelayPassed = false;
  @observable private accessor catchUpDelayPassed = false;

  constructor(
    private readonly display: ThreadDisplay,
    private readonly thread: Thread | null,
  ) {}

  /**
   * Must run before the delays can count, and the returned disposer must be called to stop all the
   * watchers. They write observable state later, from timers, which is why their callbacks are
   * wrapped in `action`.
   */
  @action setup(): Disposer {
    const disposers = [
      whileLasting(
        () => this.isLoadingContent,
        CONTENT_LOAD_DELAY_MS,
        action((hasPassed) => {
          this.loadingDelayPassed = hasPassed;
        }),
      ),
      reaction(
        () => !this.shownEmpty && this.decidedView === "empty",
        (isEmpty) => {
          // Setting the flag turns the watched expression false, so the effect runs again with
          // false. `||=` keeps the flag set through that second run.
          this.shownEmpty ||= isEmpty;
        },
        { fireImmediately: true },
      ),
      this.watchConnection(),
      whileLasting(
        () => this.isCatchingUpNow,
        CATCH_UP_DELAY_MS,
        action((hasPassed) => {
          this.catchUpDelayPassed = hasPassed;
        }),
      ),
    ];
    return () => {
      for (const dispose of disposers) dispose();
    };
  }

  /**
   * Once the empty state has been seen, a return to "blank" is shown as "empty", so the body does
   * not flicker. "loading", "offline" and "failed" still come through.
   */
  @computed get bodyView(): BodyView {
    return this.decidedView === "blank" && this.shownEmpty ? "empty" : this.decidedView;
  }

  @computed get contentLoadState(): "loading" | "offline" | "failed" | null {
    const view = this.bodyView;
    return view === "loading" || view === "offline" || view === "failed" ? view : null;
  }

  @computed get composerVisible(): boolean {
    return this.bodyView === "thread" || this.bodyView === "empty";
  }

  /**
   * The composer is drawn before the messages that it stands below, unseen, and takes what is typed until they are
   * there, however long that takes. Where there may be none, it would have to move once that is known. Beside an error
   * nobody would see what they send.
   */
  @computed get composerReady(): boolean {
    if (this.composerVisible) return true;
    if (!this.thread || this.bodyView === "failed") return false;
    return this.factsOf(this.thread).hasHistory;
  }

  /**
   * After an empty state the rows appear at once. Otherwise they stay hidden until the scroll
   * reports itself visible.
   */
  @computed get threadSurfaceVisible(): boolean {
    if (this.bodyView !== "thread") return this.bodyView === "empty";
    return this.shownEmpty || this.display.scroll.visible;
  }

  @computed get isCatchingUp(): boolean {
    return this.display.syncIndicatorDemoVisible || this.catchUpDelayPassed;
  }

  get contentLoadLoadingText(): string {
    return t`Loading`;
  }

  get catchUpText(): string {
    return t`Syncing`;
  }

  get contentLoadFailedText(): string {
    return t`Couldn't load this conversation.`;
  }

  get olderLoadFailedText(): string {
    return t`Couldn't load older messages.`;
  }

  get contentLoadOfflineText(): string {
    return t`No connection.`;
  }

  get contentLoadRetryLabel(): string {
    return t`Retry`;
  }

  async retryContentLoad(): Promise<void> {
    await this.thread?.history.retryNewestPage();
  }

  @computed private get hasRows(): boolean {
    return this.display.settledMessages.length > 0;
  }

  /**
   * Without a thread and without rows the answer is "loading" straight away, with no delay.
   */
  @computed private get decidedView(): BodyView {
    if (this.hasRows) return "thread";
    return this.thread ? bodyViewFor(this.factsOf(this.thread)) : "loading";
  }

  /**
   * An error ends the wait. When a retry sets the page to pending again, the condition starts anew
   * and so does the 3000 ms delay.
   */
  private get isLoadingContent(): boolean {
    if (this.hasRows || !this.thread) return false;
    const facts = this.factsOf(this.thread);
    return mayHaveContent(facts) && facts.newestPageStatus !== "error";
  }

  /**
   * Applies only with rows on screen, the opposite of `isLoadingContent`, so the two conditions
   * never hold together. It reads the raw `connected`, so a download without a line does not count
   * as catching up.
   */
  private get isCatchingUpNow(): boolean {
    if (!this.hasRows || !this.thread) return false;
    const { history, runtime } = this.thread;
    const { downloading, connected } = runtime.syncStatus;
    const isBehind = history.newestPageStatus === "pending" || (downloading && connected);
    return isBehind || this.display.turnStatus.statusReconnecting;
  }

  /**
   * `connected` is the steadied value, while `connecting` is the present one. Either the list or a
   * last message time on the thread's row is enough for `hasHistory`, so an "empty" listing can be
   * overruled by the row.
   */
  private factsOf({ history, lifecycle, runtime, threadId, threadRow }: Thread): BodyFacts {
    const listed = runtime.thread.list.contentState(threadId);
    return {
      hasRows: this.hasRows,
      hydrated: history.hydrated,
      preloadedEmpty: listed === "empty",
      emptyStateReady: listed === "empty" || lifecycle.threadMetadataReadyForEmpty,
      hasServerContent: history.hasServerContent,
      hasHistory: listed === "has_messages" || Boolean(threadRow?.last_message_at),
      newestPageStatus: history.newestPageStatus,
      connected: this.connectionStable,
      connecting: runtime.syncStatus.connecting,
      hasSynced: runtime.syncStatus.hasSynced,
      delayPassed: this.loadingDelayPassed,
    };
  }

  /**
   * `connectionStable` holds the last state of the line that has lasted. The watcher runs while
   * the real state differs from it and copies that state after 2500 ms; a line lost for 2499 ms
   * leaves no trace. An attempt to connect counts as up, and so does having no thread.
   */
  private watchConnection(): Disposer {
    const status = this.thread?.runtime.syncStatus;
    const isUp = () => !status || status.connected || status.connecting;
    this.connectionStable = true;
    return whileLasting(
      () => isUp() !== this.connectionStable,
      CONNECTION_STABILITY_MS,
      action((hasLasted) => {
        // The copy makes both states equal and so ends the condition; a call that reports this end
        // must change nothing.
        if (hasLasted) this.connectionStable = isUp();
      }),
    );
  }
}
