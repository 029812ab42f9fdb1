/*
 * Derives what a thread's current turn looks like, and carries out the retry, continue and dismiss
 * steps for its errors. State flows one way: the thread's stores go through `collectTurnInputs`
 * and `deriveTurn` into `turn`, and the view state, the streaming message and the chrome of each
 * message are computed from that. Without a thread, the streaming getters answer from the
 * display's paint instead, and the actions do nothing. Some getters are themselves inputs of
 * `turn`, so they must not read it back.
 */
import { action, computed, computedStruct, observable, reaction } from "mobx";
import { childThreadDisplay } from "../../../../tools/child-thread-display.ts";
import { toolAction } from "../../../../tools/tool-input.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { isActiveToolCall, isToolCall, type Segment } from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import { deriveTurn, type TurnPhase, type TurnSummary } from "./derive-turn.ts";
import type { ErrorBanner } from "./error-texts.ts";
import {
  blockingStatusLabel,
  deriveMessageChrome,
  type EmptyAssistantStatus,
  hasAnswerText,
  type MessageChrome,
  noChrome,
} from "./message-chrome.ts";
import type { ThreadDisplay } from "./thread-display.ts";
import { collectTurnInputs } from "./turn-inputs.ts";

/**
 * The two phases left out are folded into others by `viewState`: hydrating shows as idle, and a
 * failed transport as failed.
 */
export type TurnViewState = Exclude<TurnPhase, "hydrating" | "failed-transport"> | "failed";

const clockTickMs = 1000;

const idleTurn: TurnSummary = {
  state: "idle",
  isGenerating: false,
  isLocalStreamActive: false,
  error: null,
  errorBanner: null,
  tail: "idle",
};

/** Where the turn stands, what has gone wrong with it, and the ways out. */
export class TurnStatus {
  /** Ticks only while the agent works. */
  @observable accessor clockMs = Date.now();

  constructor(
    private readonly display: ThreadDisplay,
    private readonly thread: Thread | null,
  ) {}

  /**
   * Runs the clock for as long as the returned disposer has not been called. The disposer ends the
   * reaction before it clears the timer, so that no new interval can start in between.
   */
  setupClock(): Disposer {
    let timer: ReturnType<typeof setInterval> | undefined;
    const tick = action(() => {
      this.clockMs = Date.now();
    });
    const stop = reaction(
      () => this.isGenerating || this.isAnyStreaming,
      (isRunning) => {
        // The old interval goes first, so that two never run side by side. The tick comes at a
        // stop as well, which leaves the clock at the moment the work ended.
        clearInterval(timer);
        tick();
        if (isRunning) timer = setInterval(tick, clockTickMs);
      },
      { fireImmediately: true },
    );
    return () => {
      stop();
      clearInterval(timer);
    };
  }

  /**
   * Compared by structure: a fresh summary with the same contents does not wake those that read
   * it.
   */
  @computedStruct get turn(): TurnSummary {
    if (!this.thread) return idleTurn;
    return deriveTurn(collectTurnInputs(this.thread));
  }

  @computed get viewState(): TurnViewState {
    const { state } = this.turn;
    if (state === "hydrating") return "idle";
    return state === "failed-transport" ? "failed" : state;
  }

  get statusReconnecting(): boolean {
    return this.viewState === "reconnecting";
  }

  get isStreaming(): boolean {
    return this.isAnyStreaming;
  }

  /**
   * Goes by the local stream alone, while `isGenerating` goes by the derived turn, so the two can
   * differ.
   */
  @computed get isAnyStreaming(): boolean {
    return this.thread ? this.thread.stream.state.streamState !== "idle" : this.isPaintedStreaming;
  }

  @computed get isGenerating(): boolean {
    return this.thread ? this.turn.isGenerating : this.isPaintedStreaming;
  }

  get errorBanner(): ErrorBanner | null {
    return this.turn.errorBanner;
  }

  @computed get hasStreamingContent(): boolean {
    const { thread, display } = this;
    const segments = thread?.stream.state.liveSegments ?? display.visibleMessages.at(-1)?.segments;
    return Boolean(segments?.length);
  }

  /** Something in the reply shows by itself that the agent works. */
  @computed get hasVisuallyActiveSegment(): boolean {
    // `collectTurnInputs` reads this getter and `isInPlanningGap` while `turn` is being computed.
    // Reading `turn` or `viewState` in either, or in what they call, would make a cycle.
    if (!this.thread) return this.isPaintedStreaming;
    const { liveSegments } = this.thread.stream.state;
    const lastType = liveSegments.at(-1)?.type;
    // Text and thinking count only as the last segment, since a later one means they are over.
    // Tool calls can overlap, so an active one counts wherever it stands.
    return lastType === "text" || lastType === "thinking" || liveSegments.some(isActiveToolCall);
  }

  @computed get hasVisibleActivityIndicator(): boolean {
    // Asked first, so that its answer is kept and no pause of the agent goes through all messages.
    return this.isSettledToolRunning || this.hasVisuallyActiveSegment || this.isLiveToolRunning;
  }

  /** The agent has taken a step, and has shown nothing for a while since. */
  @computed get isInPlanningGap(): boolean {
    if (!this.thread?.lifecycle.planningDelayReadyForDisplay) return false;
    return this.hasStreamingContent && !this.hasVisibleActivityIndicator;
  }

  /** What a reply says before its first segment. */
  get sendObstacle(): string | null {
    const { serverStatus, stream } = this.thread ?? {};
    const isModelAway = serverStatus === "waiting";
    // The session's own obstacle comes first. Of the server's states only "waiting" is passed on
    // for a label.
    return stream?.session.sendObstacle ?? blockingStatusLabel(isModelAway ? "waiting" : null);
  }

  @computed get emptyAssistantStatus(): EmptyAssistantStatus | null {
    if (!this.thread) return this.display.paint?.tree.emptyAssistantStatus ?? null;
    const { viewState } = this;
    // Sending is asked first, and so gives "connecting" even if segments are still there. After
    // that, any content or the lack of a streaming message gives null.
    if (viewState === "sending") return "connecting";
    if (this.hasStreamingContent || !this.streamingMessageId) return null;
    return viewState === "reconnecting" ? "reconnecting" : "thinking";
  }

  @computed get streamingMessageId(): string | null {
    const { messageViews, paint } = this.display;
    if (!this.thread) return paint?.tree.streamingAssistantMessageId ?? null;
    if (this.viewState === "idle" || this.viewState === "failed") return null;
    const namedId = this.thread.stream.state.activeTurn?.assistantMessageId;
    // The id that the stream names is used only once it has a view. Until then the last message
    // stands in for it, provided that it is a reply; after a user message the result is null.
    if (namedId && messageViews.has(namedId)) return namedId;
    return messageViews.last?.role === "assistant" ? messageViews.last.id : null;
  }

  @computed get showComposerStop(): boolean {
    const { last } = this.display.messageViews;
    return last !== null && this.assistantMessageChrome(last.id).showComposerStop;
  }

  isMessageCurrentlyStreaming(messageId: string): boolean {
    return this.streamingMessageId === messageId;
  }

  isStreamTriggerMessageId(messageId: string): boolean {
    return this.isAnyStreaming && this.thread?.stream.state.activeTurn?.userMessageId === messageId;
  }

  /**
   * Gathers the facts about one message for `deriveMessageChrome`. An id without a view gets
   * `noChrome`, so callers may ask about messages that are already gone.
   */
  assistantMessageChrome(messageId: string): MessageChrome {
    const { display, thread } = this;
    const message = display.messageViewFor(messageId)?.message;
    if (!message) return noChrome;
    const isAssistant = message.role === "assistant";
    const lastId = display.messageViews.last?.id;
    if (!thread) {
      // The painted message is the one that the paint names, or the last one if it names none.
      const isPainted = messageId === (this.streamingMessageId ?? lastId);
      return { ...noChrome, isStreamingTail: this.isPaintedStreaming && isAssistant && isPainted };
    }
    const { state: phase, error, isGenerating } = this.turn;
    // Errors from before the stream or from the composer are left out here, as they do not belong
    // to a reply.
    const hasFailed = error?.source === "generation" || error?.source === "transport";
    return deriveMessageChrome({
      isAssistant,
      isTail: messageId === lastId,
      isCurrentlyStreaming: this.isMessageCurrentlyStreaming(messageId),
      isStreamTrigger: this.isStreamTriggerMessageId(messageId),
      outcome: message.turn_outcome,
      isGenerating,
      phase,
      connection: thread.stream.session.connection,
      serverStatus: thread.serverStatus,
      hasRequiredAction: thread.operations.requiredAction !== null,
      hasError: hasFailed || phase === "failed-transport",
      isInPlanningGap: this.isInPlanningGap,
      hasVisibleActivityIndicator: this.hasVisibleActivityIndicator,
      hasAnswerText: hasAnswerText(message.segments),
    });
  }

  /**
   * Picks one way out, in a fixed order: answer the decision that a pre-stream error asks for,
   * send the last message again, retry the user message that the recovery names, or else resume
   * the reply. Only the first of several decisions is answered.
   */
  async retryBanner(): Promise<void> {
    if (!this.thread) return;
    const { composer, operations, stream } = this.thread;
    const { source, recovery } = this.turn.error ?? {};
    const [answer] = stream.session.preStreamError?.decisions ?? [];
    if (answer) {
      await operations.respondToRequiredAction(answer.elementId, answer.input, answer.toolCallId);
    } else if (source === "pre-stream") {
      await composer.retryLastMessage();
    } else if (recovery?.action === "retry" && recovery.userMessageId) {
      await this.retryErroredTurn(recovery.userMessageId);
    } else {
      this.continueErroredTurn();
    }
  }

  async retryErroredTurn(userMessageId: string): Promise<void> {
    // The message is looked up afresh, because it may have gone since the error was derived. An id
    // that now leads to no user message does nothing.
    const message = this.thread?.view.messages.findLast(({ id }) => id === userMessageId);
    if (message?.role === "user") await this.thread?.composer.sendAgain(message);
  }

  @action continueErroredTurn() {
    // Without a message to continue from there is nothing to resume, so this also guards the
    // fallback of `retryBanner`.
    if (!this.thread || !collectTurnInputs(this.thread).continueAssistantMessageId) return;
    const { display, stream, threadId } = this.thread;
    // A dismissal left standing would keep `collectTurnInputs` from showing the thread's error if
    // the resumed run fails as well.
    display.threadErrorDismissed = false;
    stream.markDesiredStreamRunningLocal();
    stream.session.attach(threadId, { type: "resume" });
  }

  /** For a reply that others have followed. */
  @action continueEarlierReply(replyId: string) {
    if (!this.thread || this.isGenerating) return;
    const { stream, threadId } = this.thread;
    // Where the reply can't be reopened, the stream is neither marked as running nor attached.
    if (!stream.reopenReply(replyId)) return;
    stream.markDesiredStreamRunningLocal();
    stream.session.attach(threadId, { type: "resume", replyId });
  }

  @action dismissBanner() {
    if (!this.thread) return;
    const { composer, display, stream } = this.thread;
    const source = this.turn.error?.source;
    // Each source keeps its error in a different store. Generation and transport errors share the
    // last branch, which clears the session's error and also marks the thread's error as
    // dismissed; with no error, nothing changes.
    if (source === "pre-stream") composer.dismissError();
    else if (source === "composer") composer.input.setError(null);
    else if (source) {
      stream.session.generationError = null;
      display.dismissThreadError();
    }
  }

  private get isPaintedStreaming(): boolean {
    return this.display.paint?.tree.isStreamingTail ?? false;
  }

  @computed private get isLiveToolRunning(): boolean {
    if (!this.thread) return false;
    const { stream, view } = this.thread;
    // The view's live message and the stream each hold segments of their own, and a running tool
    // in either list is enough.
    const live = [view.liveMessage?.segments ?? [], stream.state.liveSegments];
    return live.some((segments) => this.hasRunningTool(segments));
  }

  @computed private get isSettledToolRunning(): boolean {
    if (!this.thread) return false;
    for (const { message } of this.display.messageViews.settled.values()) {
      if (this.hasRunningTool(message.segments)) return true;
    }
    return false;
  }

  /**
   * Wider than `isActiveToolCall`: a call that has no name yet or is named "_syncing" counts as
   * running too. A "thread" call that creates a child counts for as long as `childThreadDisplay`
   * says the child runs, even when the call itself is no longer active.
   */
  private hasRunningTool(segments: readonly Segment[]): boolean {
    return segments.some((call) => {
      if (!isToolCall(call)) return false;
      const { name, input } = call;
      if (!name || name === "_syncing" || isActiveToolCall(call)) return true;
      if (name !== "thread" || toolAction(name, input) !== "create") return false;
      return childThreadDisplay(call, this.thread?.operations.childThreads ?? []).isRunning;
    });
  }
}
