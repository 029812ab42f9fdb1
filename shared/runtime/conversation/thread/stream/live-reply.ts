/*
 * Takes the events of a running turn in and brings the reply they form to the view, at most once a
 * frame. `apply` updates the reducer, tells the revealers how far the text or tool input has come
 * and requests a frame; the frame then publishes and schedules the local copy. When the turn ends,
 * `endRun` comes first and a commit follows, at once or after the frames in which the remaining
 * text is revealed. `seed` and `restore` skip the gradual reveal and publish directly.
 */
import { action } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { StreamSession } from "../connection/stream-session.ts";
import type { LocalCopy } from "../mirror/stream-mirror.ts";
import { type MirrorState, StreamMirrorWriter } from "../mirror/stream-mirror-writer.ts";
import type { ThreadEvent } from "../protocol/thread-events.ts";
import type { Segment } from "../records/segments.ts";
import { Frames } from "./frames.ts";
import { LiveSegmentReducer } from "./live-segment-reducer.ts";
import { LiveTurnState } from "./live-turn-state.ts";
import { StreamRevealers } from "./stream-revealers.ts";
import type { StreamThread } from "./stream-thread.ts";
import { streamedBodyLength } from "./tool-input-reader.ts";

/** Older segments live on in the view and in the local copy. */
const liveTailLimit = 80;

/** What is sent again comes faster than anybody reads, and each drawing of it takes longer than its events. */
const replayPauseMs = 150;

/**
 * Carries the segments of the live reply to the view and to the local copy. An event only changes
 * its own segment; all else happens once a frame, for however many events came.
 */
export class LiveReply {
  readonly events = new LiveSegmentReducer();
  readonly state = new LiveTurnState(this.events);
  /**
   * `frames` is set only in the constructor, after this line has run. That works because the
   * function reads it when a step is requested, not now.
   */
  readonly revealers = new StreamRevealers((step) => this.frames.request(step));
  readonly cache: StreamMirrorWriter;
  private readonly frames: Frames;
  /** The turn has ended, and its last words are still being revealed. */
  private isSettling = false;
  /**
   * Set by an event and cleared when a frame passes it on. `seed` and `restore` leave it alone, so
   * showing old segments alone schedules no copy.
   */
  private isUncopied = false;
  private drawnAt = 0;

  constructor(
    private readonly thread: StreamThread,
    private readonly session: StreamSession,
    runtime: AppRuntime,
  ) {
    // The writer gets a function instead of a state, so it reads the segments and the cursor as
    // they are when it asks.
    this.cache = new StreamMirrorWriter(runtime, () => this.mirrorState());
    this.frames = new Frames(
      (callback) => runtime.scheduleFrame(callback),
      (isOverdue) => this.onFrame(isOverdue),
    );
  }

  apply(event: ThreadEvent) {
    if (event.type === "segment_started" && event.spaceId) this.cache.setSpaceId(event.spaceId);
    // The reducer has to come first, because `reveal` looks up the segment that this event has
    // just changed.
    this.events.apply(event);
    this.reveal(event);
    this.isUncopied = true;
    this.frames.request();
  }

  /** Goes on from segments that the user has seen already. */
  seed(messageId: string, segments: readonly Segment[]) {
    for (const [position, segment] of segments.entries()) {
      // A segment from another message, or one without an order, is moved into this message. The
      // third one (position 2) without order or id becomes order 2 with the id `continue-floor:2`;
      // an order or id that it already has is kept.
      const { order = position, segmentId = `continue-floor:${position}` } = segment;
      const isPlaced = segment.messageId === messageId && segment.order === order;
      this.events.restore(isPlaced ? segment : { ...segment, messageId, segmentId, order });
    }
    this.showAtOnce();
  }

  restore({ message, spaceId }: LocalCopy) {
    this.cache.setSpaceId(spaceId);
    this.cache.markWritten(message.segments);
    for (const segment of message.segments) this.events.restore(segment);
    this.showAtOnce();
  }

  /** Does nothing once the turn has become a row of the view. */
  @action publish() {
    const { view, operations } = this.thread;
    const { activeTurn: turn, assistantMessageId: id } = this.state;
    const { connection } = this.session;
    const isConnected = connection !== "idle" && connection !== "failed";
    // `isSettling` keeps the updates going after the turn has left the streaming state, until the
    // commit.
    if (turn && (turn.state === "streaming" || this.isSettling)) {
      // Eviction must run before the rest is read. The evicted segments are then in this update
      // one last time, and none is in it twice.
      const segments = [...this.evictFront(), ...this.revealedSegments()];
      if (!view.activeTurn && segments.length === 0) {
        view.startAssistantTurn(turn.userMessageId, id, turn.modelId);
      }
      view.updateActiveTurnFromStream(id, turn.userMessageId, turn.modelId, segments);
    }
    // Between the start of a turn and its request there is no connection yet.
    const isStarting = this.state.streamState === "streaming";
    view.setEmptyActiveTurnVisible(isConnected || isStarting || Boolean(operations.requiredAction));
    this.events.announce();
  }

  revealedSegments(): readonly Segment[] {
    return this.revealers.revealedSegments(this.events.liveSegments);
  }

  commitAfterReveal() {
    // While text is still behind, this only publishes; `onFrame` commits once the text has caught
    // up.
    if (this.isSettling && this.revealers.isTextBehind) this.publish();
    else this.commit();
  }

  /** Hands the whole reply to the view, as a row. */
  commit() {
    // The text is flushed first so that the row gets all of it. `isSettling` may fall only after
    // `publish`, which would otherwise skip the update of a turn that no longer streams.
    this.revealers.flushText();
    this.publish();
    this.isSettling = false;
    this.thread.view.finishActiveTurn();
  }

  /** No more events come; a commit follows. */
  endRun() {
    this.isSettling = true;
    this.revealers.flushTools();
    this.cache.finish();
  }

  flushCache() {
    // Events since the last frame haven't been scheduled yet, and a flush without this step could
    // miss them.
    this.copyChanges();
    this.cache.flush();
  }

  dropSegments() {
    this.events.clearLiveSegments();
    this.revealers.resetText();
    this.revealers.clearTools();
  }

  clear() {
    // Without this, a new turn would start out as settling and could be committed by its first
    // frame.
    this.isSettling = false;
    this.dropSegments();
    this.cache.reset();
  }

  private reveal(event: ThreadEvent) {
    const { events, revealers } = this;
    switch (event.type) {
      case "text_delta":
      case "thinking_delta":
      case "summary":
      case "segment_snapshot": {
        const segment = events.segmentAt(event.messageId, event.order);
        // There may be no segment, since an empty piece of text doesn't create one.
        if (segment) revealers.snapTextToSegment(segment);
        return;
      }
      case "tool_input_delta": {
        const call = events.toolSegment(event.toolUseId);
        const length = call ? streamedBodyLength(call) : 0;
        if (length > 0) revealers.pushToolContent(event.toolUseId, length);
        return;
      }
      case "tool_call_committed":
      case "tool_result":
        return revealers.flushTool(event.toolUseId);
    }
  }

  private showAtOnce() {
    // Pushing the last text and flushing it at once makes old text appear whole instead of being
    // revealed again.
    const { lastTextSegment } = this.events;
    if (lastTextSegment) this.revealers.pushText(lastTextSegment);
    this.revealers.flushText();
    this.publish();
  }

  private onFrame(isOverdue: boolean) {
    if (isOverdue) {
      // No frame came in time, so nothing is gained by a gradual reveal.
      this.revealers.flushText();
      this.revealers.flushTools();
    }
    const now = performance.now();
    // With a drawing at 1000 ms, a frame at 1016 is put off during a replay and one at 1150 is
    // drawn. A frame that is put off copies nothing either, so `isUncopied` stays set for the next
    // one. A settling turn isn't held back.
    const isEarly = this.revealers.isReplaying && now - this.drawnAt < replayPauseMs;
    if (isEarly && !this.isSettling) return this.frames.request();
    this.drawnAt = now;
    if (this.isSettling && !this.revealers.isTextBehind) this.commit();
    else this.publish();
    this.copyChanges();
  }

  private copyChanges() {
    if (this.isUncopied && this.state.streamState === "streaming") this.cache.schedule();
    this.isUncopied = false;
  }

  private evictFront(): Segment[] {
    const { cursor } = this.session;
    // Segments are evicted only as far as the cursor has come in this message.
    const reached = cursor.cursorFor(this.state.assistantMessageId ?? "").order;
    const run = this.events.peekEvictableFront(liveTailLimit, reached);
    if (run.length === 0) return run;
    // The run is persisted before it is dropped, since the reducer forgets it, and the cursor is
    // then settled for each of its places.
    this.cache.persistSegments(run);
    this.events.dropFront(run.length);
    for (const { messageId = "", order = 0 } of run) cursor.settle(messageId, order);
    return run;
  }

  private mirrorState(): MirrorState | null {
    const { activeTurn: turn, assistantMessageId: id } = this.state;
    // Without a message id there is nothing to file a copy under.
    if (!id) return null;
    const { cursor } = this.session;
    const { userMessageId, modelId } = turn ?? {};
    return {
      message: { id, threadId: this.thread.threadId, userMessageId, modelId },
      segments: this.events.liveSegments,
      cursor:
        cursor.latestMessageId === id
          ? { ...cursor.snapshot(), messageId: id, isResumable: this.events.isResumable }
          : null,
    };
  }
}
