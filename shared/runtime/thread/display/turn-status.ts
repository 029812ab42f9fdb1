/*
 * Gathers the state of a thread's stream, session, history and composer into one set of inputs,
 * from which the turn summary is derived. The getters read that summary or the live segments, and
 * the banner's actions use its error to choose a way out. Those actions change the stream,
 * composer or display state that the inputs are read from, so the summary follows by itself. Retry
 * and continue targets are looked up only while there is an error to act on.
 */
import { action, computed, computedStruct } from "mobx";
import { plainTextOf } from "../records/messages.ts";
import { isActiveToolCall, isToolCall } from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import { deriveTurn, type TurnInputs, type TurnSummary } from "./derive-turn.ts";
import type { ErrorBanner } from "./error-texts.ts";

/** Where the turn stands, what has gone wrong with it, and the ways out. */
export class TurnStatus {
  constructor(private readonly thread: Thread) {}

  @computedStruct get turn(): TurnSummary {
    // The value is not used: reading it here makes the locale a dependency, so that the turn is
    // derived anew when the language changes.
    void this.thread.runtime.locale.currentLocale;
    return deriveTurn(this.collectTurnInputs());
  }

  get isStreaming(): boolean {
    return this.isAnyStreaming;
  }

  @computed get isAnyStreaming(): boolean {
    return this.thread.stream.state.streamState !== "idle";
  }

  @computed get isGenerating(): boolean {
    return this.turn.isGenerating;
  }

  get errorBanner(): ErrorBanner | null {
    return this.turn.errorBanner;
  }

  @computed get hasStreamingContent(): boolean {
    return this.thread.stream.state.liveSegments.length > 0;
  }

  /** Something in the reply shows by itself that the agent works. */
  @computed get hasVisuallyActiveSegment(): boolean {
    const { liveSegments } = this.thread.stream.state;
    const lastType = liveSegments.at(-1)?.type;
    // Text and thinking count only as the last segment, but an active tool call counts anywhere:
    // with a running tool followed by a finished one, this is still true.
    return lastType === "text" || lastType === "thinking" || liveSegments.some(isActiveToolCall);
  }

  async retryBanner(): Promise<void> {
    const { composer, operations, stream } = this.thread;
    const { source, recovery } = this.turn.error ?? {};
    const [answer] = stream.session.preStreamError?.decisions ?? [];
    // A failed answer to a required action goes first, because its error also sits in
    // preStreamError; the answer itself is then given again, not the last message.
    if (answer) {
      await operations.respondToRequiredAction(answer.elementId, answer.input, answer.toolCallId);
    } else if (source === "pre-stream") {
      await composer.retryLastMessage();
    } else if (recovery?.action === "retry" && recovery.userMessageId) {
      await this.retryErroredTurn(recovery.userMessageId);
    } else {
      // Also reached when there is no error at all; the target check in continueErroredTurn then
      // decides whether anything happens.
      this.continueErroredTurn();
    }
  }

  /** Sends the message again, as an edit that changes nothing. */
  async retryErroredTurn(userMessageId: string): Promise<void> {
    const { composer, view } = this.thread;
    const message = view.messages.findLast(({ id }) => id === userMessageId);
    if (message?.role !== "user") return;
    composer.startEditMessage(userMessageId, plainTextOf(message), message.files);
    await composer.requestEditSubmit(userMessageId);
  }

  @action continueErroredTurn() {
    const { display, stream, threadId } = this.thread;
    // Must come before the flag is reset: a dismissed error yields no target unless
    // generationError is set, so continuing then does nothing.
    if (!this.collectTurnInputs().continueAssistantMessageId) return;
    display.threadErrorDismissed = false;
    stream.markDesiredStreamRunningLocal();
    stream.session.attach(threadId, { type: "resume" });
  }

  @action dismissBanner() {
    const { composer, display, stream } = this.thread;
    const source = this.turn.error?.source;
    if (source === "pre-stream") composer.dismissError();
    else if (source === "composer") composer.input.setError(null);
    else if (source) {
      // Both steps are needed, since generationError keeps the targets alive even when the
      // thread's error is dismissed.
      stream.session.generationError = null;
      display.dismissThreadError();
    }
  }

  private collectTurnInputs(): TurnInputs {
    const { composer, display, history, lifecycle, operations, stream } = this.thread;
    const { serverStatus, streamIntent, threadRow } = this.thread;
    const { connection, failReason, generationError, preStreamError } = stream.session;
    const { streamState, lastEndReason } = stream.state;
    const isIdle = streamState === "idle";
    const hasFailed = serverStatus === "error";
    // The stream broke off, the server reports no error, and no confirmed reply follows the last
    // user message.
    const isAbandoned =
      isIdle &&
      !hasFailed &&
      lastEndReason === "errored" &&
      !history.sync.confirmedAssistantAfterLastUser;
    const isErrorShown =
      isIdle && (hasFailed || isAbandoned) && !display.threadErrorDismissed && !preStreamError;
    // For an idle thread with server status "error", nothing dismissed and no pre-stream error,
    // both targets are sought; once dismissed, with generationError null, both are null.
    const needsTargets = isErrorShown || generationError !== null;
    const { bodyView } = display.contentLoad;
    return {
      connection,
      streamIntent,
      serverStatus,
      serverError: hasFailed ? (threadRow?.error_text ?? null) : null,
      localStreamState: streamState,
      lastEndReason,
      requiredAction: operations.requiredAction !== null,
      hydrated: history.hydrated,
      hasHistory: Boolean(threadRow?.last_message_at),
      hasServerContent: history.hasServerContent,
      hasVisuallyActiveSegment: this.hasVisuallyActiveSegment,
      generationError,
      inPlanningGap: lifecycle.planningDelayReadyForDisplay,
      threadErrorDismissed: display.threadErrorDismissed,
      preStreamError,
      composerError: composer.input.error,
      clientAbandonedWithoutAnswer: isAbandoned,
      lastFailure: failReason,
      retryUserMessageId: needsTargets ? this.retryTarget() : null,
      continueAssistantMessageId: needsTargets ? this.continueTarget() : null,
      contentBodySettled: bodyView === "thread" || bodyView === "empty",
    };
  }

  /**
   * Messages with neither text nor files are passed over: if the newest user message is blank and
   * the one before says "hi", the earlier id is returned.
   */
  private retryTarget(): string | null {
    const message = this.thread.view.messages.findLast(
      (row) => row.role === "user" && (plainTextOf(row) || row.files?.length),
    );
    return message?.id ?? null;
  }

  /**
   * Only a reply that is the last visible row can be continued, and it needs a tool call or text
   * that is more than white space.
   */
  private continueTarget(): string | null {
    const last = this.thread.view.visibleMessages.at(-1);
    if (last?.role !== "assistant") return null;
    const hasContent = last.segments.some(
      (segment) => isToolCall(segment) || segment.content.trim(),
    );
    return hasContent ? last.id : null;
  }
}
