import { action, observable } from "mobx";
import type { Thread } from "../thread.ts";
import type { ThreadDisplay } from "./thread-display.ts";

/** More than fills a pane, so that no row goes from before the reader's eyes. */
const PAGES_KEPT_AT_END = 5;

/** Where the reader is in the transcript. So far only as much as the plain page and the rows need. */
export class ThreadScroll {
  @observable accessor isAtBottom = true;
  @observable accessor followUnpinned = false;
  /** Rises whenever the transcript is to go to its end. */
  @observable accessor pinToLatestNonce = 0;
  @observable accessor activityRevealMessageId: string | null = null;

  constructor(
    private readonly display: ThreadDisplay,
    private readonly thread: Thread | null,
  ) {}

  get visible(): boolean {
    return this.thread?.history.openTargetReady ?? this.display.messageViews.count > 0;
  }

  @action unpinFollow() {
    this.followUnpinned = true;
    this.isAtBottom = false;
  }

  @action requestPinToLatest() {
    const history = this.thread?.history;
    // Rows that leave would come back at once, when they fill the pane.
    if (history && !history.hasNewestPage) history.resetToNewestWindow();
    this.followUnpinned = false;
    this.pinToLatestNonce++;
  }

  @action revealExpandedActivity(messageId: string) {
    this.activityRevealMessageId = messageId;
  }

  @action resetReveal() {
    this.activityRevealMessageId = null;
  }

  /**
   * For a reader who is at the end. Older pages make every change dearer, and too many of them leave
   * no room for the newest, without which no new message shows.
   */
  releaseOlderPages() {
    if (!this.thread) return;
    const { composer, history } = this.thread;
    if (composer.editingMessageId || !history.openTargetReady) return;
    history.shrinkToNewestPages(PAGES_KEPT_AT_END);
  }
}
