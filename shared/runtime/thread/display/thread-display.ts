import { action, computed, observable } from "mobx";
import type { ThreadMessage } from "../records/messages.ts";
import type { Thread } from "../thread.ts";
import { ThreadContentLoad } from "./content-load.ts";
import { TurnStatus } from "./turn-status.ts";

/** More than fills a pane, so that no row goes from before the reader's eyes. */
const PAGES_KEPT_AT_END = 5;

class ThreadScroll {
  /** Rises whenever the transcript is to go to its end. */
  @observable accessor pinToLatestNonce = 0;

  constructor(private readonly thread: Thread) {}

  @action requestPinToLatest() {
    const { history } = this.thread;
    // Rows that leave would come back at once, when they fill the pane.
    if (!history.hasNewestPage) history.resetToNewestWindow();
    this.pinToLatestNonce++;
  }

  /**
   * For a reader who is at the end. Older pages make every change dearer, and too many of them leave
   * no room for the newest, without which no new message shows.
   */
  releaseOlderPages() {
    const { composer, history } = this.thread;
    if (composer.editingMessageId || !history.openTargetReady) return;
    history.shrinkToNewestPages(PAGES_KEPT_AT_END);
  }
}

/** What a view of the thread shows. So far only as much as the plain page and the other parts read. */
export class ThreadDisplay {
  readonly turnStatus: TurnStatus;
  readonly contentLoad: ThreadContentLoad;
  readonly scroll: ThreadScroll;
  @observable accessor threadErrorDismissed = false;

  constructor(private readonly thread: Thread) {
    this.turnStatus = new TurnStatus(thread);
    this.contentLoad = new ThreadContentLoad(thread);
    this.scroll = new ThreadScroll(thread);
  }

  get visibleMessages(): readonly ThreadMessage[] {
    return this.thread.view.visibleMessages;
  }

  @computed get visibleFilePaths(): string[] {
    const paths = this.thread.view.messages.flatMap(({ files }) => files ?? []);
    return [...new Set(paths.map(({ path }) => path).filter(Boolean))];
  }

  @action dismissThreadError() {
    this.threadErrorDismissed = true;
  }

  @action clear() {
    this.threadErrorDismissed = false;
  }
}
