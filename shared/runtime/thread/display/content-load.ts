/*
 * Chooses what stands in a thread's body while its messages may still be on the way. Rows in the
 * view win over everything; without them the answer comes from the list's content state, the
 * history and the sync status. The delay reaction has to be set up first, since "loading" and
 * "offline" need the flag it writes.
 */
import { action, computed, observable } from "mobx";
import type { Disposer } from "../../disposers.ts";
import { whileLasting } from "../lifecycle/while-lasting.ts";
import type { Thread } from "../thread.ts";

export type BodyView = "thread" | "empty" | "loading" | "offline" | "failed" | "blank";

/** A thread that comes sooner than this shows nothing meanwhile. */
const CONTENT_LOAD_DELAY_MS = 3000;

/** What the body of a thread shows: never "empty" while its messages are on their way. */
export class ThreadContentLoad {
  @observable private accessor loadingDelayPassed = false;

  constructor(private readonly thread: Thread) {}

  @computed get bodyView(): BodyView {
    const { history, runtime } = this.thread;
    if (this.hasRows) return "thread";
    if (this.isListedEmpty) return "empty";
    // With no reason left to expect messages, "empty" still waits for the newest page to be read;
    // until then the body stays blank.
    if (!this.mayHaveContent) return history.hydrated ? "empty" : "blank";
    if (history.newestPageStatus === "error") return history.hydrated ? "failed" : "blank";
    if (!this.loadingDelayPassed) return "blank";
    const { connected, connecting } = runtime.syncStatus;
    return connected || connecting ? "loading" : "offline";
  }

  get contentLoadState(): "loading" | "offline" | "failed" | null {
    const view = this.bodyView;
    return view === "loading" || view === "offline" || view === "failed" ? view : null;
  }

  retryContentLoad(): Promise<void> {
    return this.thread.history.retryNewestPage();
  }

  /**
   * The wait counts only while rows are absent and may yet come, so a thread with rows or one
   * listed as empty needs no delay.
   */
  setupContentLoadDelayReaction(): Disposer {
    return whileLasting(
      () => !this.hasRows && this.mayHaveContent,
      CONTENT_LOAD_DELAY_MS,
      action((hasPassed) => {
        this.loadingDelayPassed = hasPassed;
      }),
    );
  }

  @computed private get hasRows(): boolean {
    return this.thread.view.messages.length > 0;
  }

  private get contentState() {
    return this.thread.runtime.thread.list.contentState(this.thread.threadId);
  }

  private get hasHistory(): boolean {
    const { history, threadRow } = this.thread;
    return (
      history.hasServerContent ||
      this.contentState === "has_messages" ||
      Boolean(threadRow?.last_message_at)
    );
  }

  private get isListedEmpty(): boolean {
    return this.contentState === "empty" && !this.hasHistory;
  }

  /**
   * Doubt counts as "may have": without history, this turns false only once the metadata is ready,
   * no connection is being made and a sync has happened.
   */
  private get mayHaveContent(): boolean {
    if (this.isListedEmpty) return false;
    const { lifecycle, runtime } = this.thread;
    const { connecting, hasSynced } = runtime.syncStatus;
    return this.hasHistory || !lifecycle.threadMetadataReadyForEmpty || connecting || !hasSynced;
  }
}
