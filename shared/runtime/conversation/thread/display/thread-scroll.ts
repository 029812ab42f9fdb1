import { action, computed, observable, observableRef } from "mobx";
import type { Thread } from "../thread.ts";
import type { ThreadDisplay } from "./thread-display.ts";

/** The share of the view that stays empty below the last row, so that new text is read at eye level. */
const READING_PAD_RATIO = 0.4;
const mobileReadingPadRatio = 0.2;
const SCROLL_BUTTON_OVERFLOW_FACTOR = 1.5;
const FOLLOW_EPSILON_PX = 2;

export interface ScrollMetrics {
  isFollowing: boolean;
  /** The view follows the end, but a picture that has come late has pushed that down. */
  lagsBehind: boolean;
  viewportHeight: number;
  /** Of all rows, without the room around them. */
  rowsHeight: number;
  /** From the top of the first row to the top of the view. */
  offsetY: number;
}

/** A row, and how far below the top of the view it begins. */
export interface ReadingPlace {
  key: string;
  screenY: number;
}

/** Where the reader is in a transcript, as its scroller reports it, and what others ask of the scroller. */
export class ThreadScroll {
  /** The view stands where it is, and does not follow the end. */
  @observable accessor followUnpinned = false;
  /** Rises whenever the transcript is to go to its end. */
  @observable accessor pinToLatestNonce = 0;
  /** The rows have been laid out at the right place, and may be shown. */
  @observable accessor initialRevealReady = false;
  /** The height that the composer covers, with the cards and chips above it. */
  @observable accessor composerClearancePx = 0;
  /** The share of those. They stand in the reading pad, and move the end only when they outgrow it. */
  private stackedPx = 0;
  /** A new object whenever the end of a reply's work is to come into view. */
  @observableRef accessor activityReveal: { messageId: string } | null = null;
  /** Where the last scroller stood when it went away, for the next one. */
  place: ReadingPlace | null = null;
  /** The sound or film that was started last. Without its row in the document it stops. */
  player: HTMLMediaElement | null = null;
  @observable private accessor isEndFarBelow = false;

  constructor(
    private readonly display: ThreadDisplay,
    private readonly thread: Thread | null,
  ) {}

  /** What is shown already stays so while a further target is being loaded. */
  @computed get visible(): boolean {
    const hasMessages = this.display.messageViews.count > 0;
    if (!this.thread) return hasMessages;
    const { history } = this.thread;
    return hasMessages ? this.initialRevealReady : history.openTargetReady && history.hydrated;
  }

  @computed get canShowScrollButton(): boolean {
    return this.isEndFarBelow && this.initialRevealReady && !this.display.isInMode;
  }

  get playing(): HTMLMediaElement | null {
    return this.player?.paused ? null : this.player;
  }

  /** Blank room costs no line: it gives way as soon as the last question and its answer need it. */
  readingPadFor(viewportHeight: number, neededPx = 0): number {
    const isMobile = this.thread?.runtime.platform === "mobile";
    const ratio = isMobile ? mobileReadingPadRatio : READING_PAD_RATIO;
    const wanted = Math.round(viewportHeight * ratio) - this.stackedPx;
    const free = viewportHeight - this.composerClearancePx - neededPx;
    return Math.max(0, Math.min(wanted, free));
  }

  @action applyMetrics(metrics: ScrollMetrics) {
    const { isFollowing, lagsBehind, viewportHeight, rowsHeight, offsetY } = metrics;
    const end = rowsHeight + this.composerClearancePx;
    const contentHeight = end + this.readingPadFor(viewportHeight);
    this.followUnpinned = !isFollowing;
    this.isEndFarBelow =
      (!isFollowing || lagsBehind) &&
      offsetY + viewportHeight < end - FOLLOW_EPSILON_PX &&
      contentHeight > viewportHeight * SCROLL_BUTTON_OVERFLOW_FACTOR;
  }

  @action setComposerClearancePx(px: number, stackedPx = 0) {
    this.stackedPx = stackedPx;
    this.composerClearancePx = px;
  }

  @action unpinFollow() {
    this.followUnpinned = true;
  }

  /** Goes to the end, and follows it from then on. */
  @action requestPinToLatest() {
    // Pages that lead up to the end stay: they would come back at once, when they fill the pane.
    this.thread?.history.releaseBeforeGaps();
    this.followUnpinned = this.isEndFarBelow = false;
    this.place = null;
    this.pinToLatestNonce++;
  }

  /** Work whose steps are all there opens in place. */
  @action revealExpandedActivity(messageId: string) {
    const oldestOrder = this.display.messageViewFor(messageId)?.message.segments[0]?.order ?? 0;
    if (oldestOrder > 0) this.activityReveal = { messageId };
  }

  @action markRevealReady() {
    this.initialRevealReady = true;
  }

  @action resetReveal() {
    this.initialRevealReady = this.followUnpinned = false;
    this.activityReveal = this.place = null;
  }

  /** For a scroller that goes away. */
  @action leave(place: ReadingPlace | null) {
    this.initialRevealReady = false;
    this.player = null;
    this.place = place;
  }

  /**
   * For a reader who is at the end, with the first message that is drawn there. Older pages take memory and
   * make every change dearer.
   */
  releaseOlderPages(firstDrawnId: string) {
    if (!this.thread) return;
    const { composer, history } = this.thread;
    if (composer.editingMessageId || !history.openTargetReady) return;
    const turnOrder = this.display.messageViewFor(firstDrawnId)?.message.turn_order;
    if (typeof turnOrder === "number") history.releasePagesBefore(turnOrder);
  }
}
