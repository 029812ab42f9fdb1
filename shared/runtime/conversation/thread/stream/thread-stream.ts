/*
 * Runs the live turn of a thread, between the connection, the turn's state and the view. The
 * session calls in through the host object, and its events pass `applyEvent`, which refuses those
 * of an ended or earlier turn and hands the rest to the live reply. `start`, `resume` and `cancel`
 * open, continue and stop a turn; `end` freezes it and commits its segments to the view. A turn
 * has to be committed before it is cleared or replaced, or its words are lost.
 */
import { action, compareShallow, observable, reaction } from "mobx";
import {
  cancelledText,
  type RequiredActionDecision,
  type StreamIntent,
  supersededText,
  type ToolCallMeta,
  type ToolCallStatus,
  type ToolOutput,
} from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { ResumeUserMessage, StreamEndReason, StreamHost } from "../connection/stream-host.ts";
import { StreamSession } from "../connection/stream-session.ts";
import type { LocalCopy } from "../mirror/stream-mirror.ts";
import type { ThreadEvent } from "../protocol/thread-events.ts";
import { isStarter, lastAssistantAndStarter } from "../records/last-turn.ts";
import type { ThreadMessage } from "../records/messages.ts";
import { isActiveToolCall, isToolCall, segmentContentLength } from "../records/segments.ts";
import { STREAMING_MESSAGE_ID } from "../view/visible-messages.ts";
import { LiveReply } from "./live-reply.ts";
import type { LiveSegmentReducer } from "./live-segment-reducer.ts";
import type { LiveTurnState } from "./live-turn-state.ts";
import type { StreamThread } from "./stream-thread.ts";

/** The live turn of one thread: starts, continues, stops and ends it, and takes its events. */
export class ThreadStream {
  readonly session: StreamSession;
  readonly state: LiveTurnState;
  readonly events: LiveSegmentReducer;
  /** How many pieces of text have come, for the developer's overlay. */
  @observable accessor debugUpdateCount = 0;
  /** Where the newest words in view came from. */
  @observable accessor debugSource: "SSE" | "DB" | null = null;
  private readonly reply: LiveReply;
  /**
   * User messages whose turn was stopped here. `clear` leaves them, so `wasStopped` still answers
   * afterwards.
   */
  private readonly stoppedMessageIds = new Set<string>();
  private currentAbort: (() => void) | null = null;
  /**
   * The latest stop request that has not settled. A new turn's post waits for it, and `start`
   * sends no second one meanwhile.
   */
  private pendingServerStop: Promise<void> | null = null;
  /**
   * The call whose question was last passed over, kept so that `reopenQuestion` can bring it back.
   */
  private passedCallId: string | null = null;
  /** A message that has been announced; the one before it shows until its first content. */
  private deferredSegmentResetMessageId: string | null = null;
  /** The message that each announced reply answers. */
  private readonly activeTurnReplyTo = new Map<string, string>();

  constructor(
    private readonly thread: StreamThread,
    private readonly runtime: AppRuntime,
  ) {
    // The session comes first because the reply needs it. The host may thus touch `state` and
    // `events` only when called, not while it is built.
    this.session = new StreamSession(this.asHost(), runtime);
    this.reply = new LiveReply(thread, this.session, runtime);
    this.state = this.reply.state;
    this.events = this.reply.events;
  }

  get currentComposerModelId(): string | null {
    const { composer, threadRow } = this.thread;
    const { modelPreferences } = this.runtime;
    // The composer's choice wins over the thread's model, and that over the default. With `||`, an
    // empty id falls through as well.
    return (
      composer.input.selectedModelId || threadRow?.model_id || modelPreferences.getDefaultModelId()
    );
  }

  /** The agent waits for an answer, as far as is known here. */
  get isAsking(): boolean {
    const { operations, serverStatus } = this.thread;
    return Boolean(operations.requiredAction) || serverStatus === "awaiting_action";
  }

  get hasLiveAwaitingActionTool(): boolean {
    return this.state.liveSegments.some(
      (segment) => isToolCall(segment) && segment.status === "awaiting_action",
    );
  }

  /**
   * The tracked expression makes a new array on each run; the shallow comparison keeps equal
   * values from publishing again.
   */
  setupActiveTurnViewSync(register: (disposer: Disposer) => void) {
    const { state, session, thread } = this;
    register(
      reaction(
        () => [state.streamState, session.connection, Boolean(thread.operations.requiredAction)],
        () => this.publishActiveTurnToView(),
        { equals: compareShallow },
      ),
    );
  }

  /** Opens the turn of a message. Answers the stop request that its post has to wait for. */
  @action start(userMessageId: string): Promise<void> | null {
    const { thread, state, session, reply } = this;
    if (this.isAsking) {
      // The message itself takes the answer's place. A stop would also end what goes on beside the question.
      this.leaveTurn(supersededText);
    } else if (!this.pendingServerStop && this.isEarlierTurnOpen()) {
      // A second stop would end the turn of a message that has waited for this one.
      void this.cancel({ handoff: true });
    }
    // A message that was stopped may be started once more, and then no longer counts as stopped.
    this.stoppedMessageIds.delete(userMessageId);
    session.abort();
    // Hands the earlier reply's segments to the view before the next line forgets them.
    reply.commit();
    this.clearLiveTurn();
    reply.revealers.setReplaying(false);
    thread.view.markSeenLocally(userMessageId);
    state.beginStreaming(userMessageId, this.currentComposerModelId);
    thread.view.startAssistantTurn(userMessageId, null, this.currentComposerModelId);
    thread.display.threadErrorDismissed = false;
    session.generationError = session.failReason = null;
    this.record("start-streaming", { userMessageId });
    return this.pendingServerStop;
  }

  /** A turn that has ended goes on from what the view shows of it, which may be newer. */
  @action resume() {
    const wasStreaming = this.state.activeTurn?.state === "streaming";
    // A turn that still streams keeps its segments; only the stream flags are set again.
    if (!wasStreaming) this.startContinuingActiveTurn();
    this.state.markResumed();
  }

  @action startContinuingActiveTurn(): boolean {
    // A turn whose line is only down keeps its segments: the cursor stands behind them.
    if (this.session.cursor.latestMessageId !== null && this.state.activeTurn) return true;
    // Done before the messages are read, so that they include what was live until now.
    this.reply.commit();
    const { assistant, starter } = lastAssistantAndStarter(this.thread.view.messages);
    // Without a message to start from no turn is opened, though the commit above has already taken
    // place.
    if (!starter) return false;
    this.openTurn(starter.id, assistant, (assistant ?? starter).model_id);
    return true;
  }

  /** Has the live turn be that of an earlier reply. False when this is not shown. */
  @action reopenReply(replyId: string): boolean {
    const reply = this.thread.view.messages.find(({ id }) => id === replyId);
    // A reply that does not name the message it answers cannot be reopened, since the turn needs
    // that id.
    if (!reply?.reply_to_message_id) return false;
    this.reply.commit();
    this.openTurn(reply.reply_to_message_id, reply, reply.model_id);
    return true;
  }

  @action end(reason: StreamEndReason, { discardActiveTurn = false } = {}) {
    const { state, reply } = this;
    const { view } = this.thread;
    // Read before the turn is discarded below, which sets the field to null.
    const messageId = state.assistantMessageId;
    // A second `end` finds the state idle and leaves the frozen segments and the stop time as they
    // are.
    if (state.streamState !== "idle") this.freeze(reason);

    if (discardActiveTurn) this.discardLiveTurnForTruncation();
    else if (reason === "errored") reply.commit();
    else reply.commitAfterReveal();

    // Needed when the state was idle already and `freeze` did not run: a later "stopped" must
    // still be noted, as `canAcceptStreamUpdate` refuses events by it.
    if (reason !== "completed") {
      state.lastEndReason = reason;
      state.hasStreamEnded = true;
    } else if (messageId && view.messages.some((row) => row.id === messageId && row.turn_outcome)) {
      // The view has the reply with its outcome, so the local copy has nothing left to restore.
      reply.cache.dropLocal(messageId);
    }
  }

  /** Stops the turn here and on the service. With `handoff`, another turn is about to follow. */
  @action cancel({ handoff = false, discardActiveTurn = false } = {}): Promise<void> {
    // Read first, because leaving the turn with `discardActiveTurn` forgets it.
    const startedBy = this.state.activeTurn?.userMessageId;
    if (startedBy && !handoff) this.stoppedMessageIds.add(startedBy);
    const stop = this.requestStop();
    this.leaveTurn(cancelledText, discardActiveTurn);
    // The following turn wants the thread running, so the intent is set only locally and no
    // "stopped" is saved in between.
    if (handoff) this.markDesiredStreamRunningLocal({ persist: false });
    else this.markDesiredStreamStoppedLocal(true);
    return stop;
  }

  /** A message is to take the place of the answer. */
  @action passQuestion() {
    const { operations } = this.thread;
    // Read before the question is superseded. `leaveTurn` may call this again when no question is
    // open any more, and then the earlier id stays.
    this.passedCallId = operations.requiredAction?.toolCallId ?? this.passedCallId;
    operations.supersedeRequiredActionForNewTurn();
  }

  /** That message has not got through. */
  @action reopenQuestion() {
    const toolCallId = this.passedCallId;
    // If the service no longer waits for the answer, there is nothing to reopen.
    const isOpen = this.thread.serverStatus === "awaiting_action";
    if (toolCallId && isOpen) this.takeBackDecisions([{ toolCallId }]);
  }

  /** Whether the user has stopped the turn of that message, be it posted or not. */
  wasStopped(userMessageId: string): boolean {
    return this.stoppedMessageIds.has(userMessageId);
  }

  /**
   * Holds one callback. `leaveTurn` calls it, and `freeze` drops it so that a later stop cannot
   * abort a run that is over.
   */
  setAbort(abort: () => void) {
    this.currentAbort = abort;
  }

  @action discardLiveTurnForTruncation() {
    this.clearLiveTurn();
    this.thread.view.discardActiveTurn();
  }

  /**
   * Back to a thread without a turn. As the last end reason becomes null, idle state alone does
   * not refuse the next events; after a "stopped" it would.
   */
  @action clear() {
    this.session.abort();
    this.session.generationError = this.session.failReason = this.session.preStreamError = null;
    this.session.serverSettledTail = false;
    this.clearLiveTurn();
    this.events.reset();
    this.activeTurnReplyTo.clear();
    this.state.streamState = "idle";
    this.state.hasStreamEnded = false;
    this.state.lastEndReason = null;
  }

  canAcceptStreamUpdate(): boolean {
    const { state } = this;
    // Not a plain query: a turn that carries a stop time while the stream runs is resumed here,
    // before the checks below look at it.
    if (state.streamState === "streaming" && state.activeTurn?.stoppedAt) this.resume();
    if (state.activeTurn && state.activeTurn.state !== "streaming") return false;
    // With no turn at hand, events are taken even when idle, except after a stop. That keeps late
    // pieces out once the stopped turn has been committed and is gone.
    return state.streamState !== "idle" || state.lastEndReason !== "stopped";
  }

  /** The view follows in the next frame. */
  @action applyEvent(event: ThreadEvent) {
    const { type } = event;
    // Handled ahead of the check for an ended turn, so the end of a replay is noted even then.
    if (type === "replay_state") return this.reply.revealers.setReplaying(event.active);
    if (
      type === "edit_cutoff_set" ||
      type === "edit_hidden_ids_set" ||
      type === "thread_switched"
    ) {
      return this.events.apply(event);
    }
    if (!this.canAcceptStreamUpdate()) return;
    const id = "messageId" in event ? event.messageId : undefined;
    // Events that name no message skip this step and go to the reply as it stands.
    if (id && !this.takeMessage(id, event)) return;
    if (type === "text_delta") {
      this.debugSource = "SSE";
      this.debugUpdateCount++;
    }
    const isFirst = this.state.liveSegments.length === 0;
    this.reply.apply(event);
    if (isFirst && this.state.liveSegments.length > 0) this.record("first-segment", { type });
  }

  /** False when the call is not among the live segments. Also works on a turn that has ended. */
  @action updateToolCallStatus(
    toolUseId: string,
    status: ToolCallStatus,
    errorText?: string,
    output: ToolOutput & { meta?: ToolCallMeta } = {},
  ): boolean {
    // Comes before the check for a live segment, so that a call which only the view still holds
    // gets its error too.
    if (errorText) this.thread.view.updateToolStatus(toolUseId, status, errorText);
    if (!this.events.toolSegment(toolUseId)) return false;
    const content = output.content ?? errorText;
    // The two final statuses travel as a result, with the output; without content of its own, the
    // error text serves as content. Other statuses change only the call's state.
    this.reply.apply(
      status === "success" || status === "error"
        ? { type: "tool_result", toolUseId, status, ...output, content }
        : { type: "tool_status_changed", toolUseId, status, errorText },
    );
    return true;
  }

  /** Takes from the saved reply the texts that are longer there. */
  @action healTextSegmentsFromSaved({ id: messageId, segments }: ThreadMessage) {
    if (messageId !== this.state.assistantMessageId) return;
    // Saved segments older than the first live one are skipped below, as they are no longer part
    // of the live tail. With no live segments, the floor is 0.
    const oldestLive = this.state.liveSegments[0]?.order ?? 0;
    for (const segment of segments) {
      const { order, segmentId = crypto.randomUUID() } = segment;
      if (isToolCall(segment) || order === undefined || order < oldestLive) continue;
      const live = this.events.segmentAt(messageId, order);
      // Equal length counts as up to date. Live "1 " against saved "1 2 3" is 2 against 5, so the
      // saved text is applied as a snapshot.
      if (live && segmentContentLength(live) >= segment.content.length) continue;
      this.applyEvent({ type: "segment_snapshot", messageId, segmentId, order, segment });
    }
  }

  publishActiveTurnToView() {
    this.reply.publish();
  }

  get isTextBehind(): boolean {
    return this.reply.revealers.isTextBehind;
  }

  revealToolContent(toolUseId: string, text: string): string {
    return this.reply.revealers.revealToolContent(toolUseId, text);
  }

  flushCacheWrite() {
    this.reply.flushCache();
  }

  @action markDesiredStreamStoppedLocal(persist = false) {
    this.thread.streamIntent = "stopped";
    if (persist) this.saveIntent("stopped");
  }

  @action markDesiredStreamRunningLocal({ persist = true } = {}) {
    if (this.thread.streamIntent === "running") return;
    this.thread.streamIntent = "running";
    if (persist) this.saveIntent("running");
  }

  /**
   * Arrow functions put off each access to `this.state` and `this.reply`, which do not exist yet
   * when the constructor calls this.
   */
  private asHost(): StreamHost {
    return {
      holdsEndedTurn: () => this.state.hasStreamEnded && this.state.liveSegments.length > 0,
      resumeStreaming: () => this.resume(),
      endStreaming: (reason) => this.end(reason),
      markDesiredStreamStopped: () => this.settleIntent(),
      applyResolvedModel: (modelId) => this.state.setActiveTurnModelId(modelId),
      noteActiveTurn: (assistantId, starterId) => this.noteActiveTurn(assistantId, starterId),
      addResumeUserMessage: (message) => this.addResumeUserMessage(message),
      handleToolActionRequired: (asked) => this.thread.operations.handleToolActionRequired(asked),
      applyThreadEvent: (event) => this.applyEvent(event),
      restoreLocalCopy: (copy) => this.restoreLocalCopy(copy),
      takeBackDecisions: (decisions) => this.takeBackDecisions(decisions),
    };
  }

  private isEarlierTurnOpen(): boolean {
    const { serverStatus, display } = this.thread;
    if (serverStatus === "waiting") return true;
    // A server status of "streaming" is not enough by itself. If the turn completed here and
    // nothing is generating, it counts as over and no stop is sent.
    const mayStillRun = display.turnStatus.isGenerating || this.state.lastEndReason === "stopped";
    return serverStatus === "streaming" && mayStillRun;
  }

  /** Its open calls end with this text, as they do on the service. */
  private leaveTurn(errorText: string, discardActiveTurn = false) {
    const { operations, view } = this.thread;
    this.session.abort();
    this.currentAbort?.();
    this.passQuestion();
    // Closed before `end` below, because the frozen turn copies the segments as they are at that
    // moment. Decision, live segment and view all get the error, so they agree.
    for (const { id } of this.state.liveSegments.filter(isToolCall).filter(isActiveToolCall)) {
      this.events.apply({ type: "tool_status_changed", toolUseId: id, status: "error", errorText });
      operations.requiredActionDecisions.set(id, "error");
      view.updateToolStatus(id, "error", errorText);
    }
    this.end("stopped", { discardActiveTurn });
  }

  private openTurn(starterId: string, shown: ThreadMessage | undefined, modelId?: string | null) {
    const { state, thread } = this;
    this.clearLiveTurn();
    // Set before the turn is started, which copies the id from here.
    state.assistantMessageId = shown?.id ?? null;
    state.startActiveTurn(starterId, modelId ?? thread.threadRow?.model_id ?? null);
    if (!shown) return this.reply.publish();
    // A reply that has only waited for an answer, or for this page, is still at its work.
    if (shown.turn_outcome) state.markContinueFloor(shown);
    this.reply.seed(shown.id, shown.segments);
  }

  /** A watch can only guess which turn runs, until the service or the local copy names it. */
  private followTurn(assistantId: string, starterId: string) {
    const { activeTurn: turn, assistantMessageId } = this.state;
    if (turn?.userMessageId === starterId && assistantMessageId === assistantId) return;
    const { view } = this.thread;
    // A turn with the same starter and no reply yet is not a new one: it just gets its name below
    // and keeps its segments.
    const isNewTurn = turn?.userMessageId !== starterId || assistantMessageId !== null;
    if (isNewTurn) {
      // Commits first, so that the search on the next line also finds the reply that was live.
      this.reply.commit();
      const shown = view.messages.findLast(({ id }) => id === assistantId);
      this.openTurn(starterId, shown, turn?.modelId);
    }
    // Also needed after `openTurn`, which leaves the id null when the view does not show the
    // reply.
    this.state.setAssistantMessageId(assistantId);
  }

  private noteActiveTurn(assistantId: string, starterId: string | null) {
    if (!starterId) return;
    // Noted even if the reply is ignored next: `isStalePriorTurn` looks here for replies that the
    // view does not have.
    this.activeTurnReplyTo.set(assistantId, starterId);
    // While a message is being sent, news of an earlier turn must not pull the live turn back to
    // it.
    if (this.session.isSending && this.isStalePriorTurn(assistantId)) return;
    this.followTurn(assistantId, starterId);
  }

  private restoreLocalCopy(copy: LocalCopy): boolean {
    const { id, reply_to_message_id: starterId } = copy.message;
    if (!starterId || !this.thread.view.hasMessage(starterId)) return false;
    // The turn has to be the copy's own before its segments are restored into it.
    this.followTurn(id, starterId);
    this.reply.restore(copy);
    return true;
  }

  /** Makes the message of an event the live one; false for the reply to an earlier message. */
  private takeMessage(id: string, event: ThreadEvent): boolean {
    const { state } = this;
    if (id !== state.assistantMessageId) {
      if (this.isStalePriorTurn(id)) {
        this.record("stream-drop-stale-prior-turn", { eventMessageId: id });
        return false;
      }
      this.switchMessage(id, event);
    } else if (id === this.deferredSegmentResetMessageId && event.type !== "segment_started") {
      // The reply was announced earlier and this is its first content, so the old segments give
      // way now.
      this.restartReply(id);
    }
    // Events can come while streaming with no turn open; the newest message that starts a turn is
    // then taken as the one being answered.
    if (!state.activeTurn && state.streamState === "streaming") {
      const starter = this.thread.view.messages.findLast(isStarter);
      state.startActiveTurn(starter?.id, this.currentComposerModelId);
    }
    return true;
  }

  private isStalePriorTurn(id: string): boolean {
    const { messages, activeTurnUserMessageId: currentId } = this.thread.view;
    const indexOf = (wanted: unknown) => messages.findLastIndex((row) => row.id === wanted);
    const starterId = messages[indexOf(id)]?.reply_to_message_id ?? this.activeTurnReplyTo.get(id);
    const starterIndex = indexOf(starterId);
    // With question, reply and next in the view, the reply's starter stands at 0 and the current
    // message at 2, so the reply is stale. An unknown starter gives -1 and counts as current.
    return starterIndex >= 0 && starterIndex < indexOf(currentId);
  }

  /** Segments of a reply that is not saved yet stay when the new message continues it. */
  private switchMessage(id: string, event: ThreadEvent) {
    const { state } = this;
    const previousId = state.assistantMessageId;
    const isPreviousSaved = this.thread.view.messages.some((row) => row.id === previousId);
    const hasSegments = state.liveSegments.length > 0;
    state.setAssistantMessageId(id);
    // The first message of a turn only gives it a name; there is nothing to replace.
    if (previousId === null && !hasSegments) return;
    if (hasSegments && event.type === "segment_started") {
      // A mere announcement defers the reset, so the old words stay until content comes. An order
      // above 0 after an unsaved message sets no reset: the new message continues it.
      if (isPreviousSaved || event.order === 0) this.deferredSegmentResetMessageId = id;
    } else if (!hasSegments || event.type !== "segment_snapshot" || isPreviousSaved) {
      // Reached by content, or when no segments are held. Only a snapshot that follows an unsaved
      // message leaves the segments in place.
      this.restartReply(id);
    }
  }

  private restartReply(id: string) {
    const turn = this.state.activeTurn;
    this.deferredSegmentResetMessageId = null;
    this.reply.dropSegments();
    this.thread.operations.clearToolStores();
    // The turn keeps its user message and model; only the reply starts over, under the new id.
    this.thread.view.startAssistantTurn(turn?.userMessageId, id, turn?.modelId);
  }

  private clearLiveTurn() {
    this.deferredSegmentResetMessageId = null;
    this.reply.clear();
    this.state.forgetTurn();
  }

  private freeze(reason: StreamEndReason) {
    const { state, events, reply } = this;
    // A turn can end before any event has named its reply; the placeholder id then stands in.
    const messageId = state.assistantMessageId ?? STREAMING_MESSAGE_ID;
    this.thread.view.removeActiveTurnToolCalls(new Set(events.uncommittedToolStartIds(messageId)));
    // Applied before `markEnded`, which copies the live segments in the state they have by then.
    events.apply({ type: "turn_done", messageId });
    this.currentAbort = null;
    state.markEnded(reason, this.currentComposerModelId);
    reply.endRun();
    this.record("streaming-ended", { segmentCount: state.liveSegments.length });
  }

  private addResumeUserMessage({ id, content, files }: ResumeUserMessage) {
    const { view } = this.thread;
    // The message may be in view already, as when it was sent from here, and must not appear
    // twice.
    if (view.hasMessage(id)) return;
    view.appendUserMessage({
      id,
      role: "user",
      created_at: Date.now(),
      segments: content ? [{ type: "text", content }] : [],
      files: files?.length ? files : undefined,
    });
  }

  private takeBackDecisions(decisions: readonly Pick<RequiredActionDecision, "toolCallId">[]) {
    const { operations, view } = this.thread;
    for (const { toolCallId: toolUseId } of decisions) {
      operations.requiredActionDecisions.delete(toolUseId);
      // Goes straight to the reducer, past the checks of `applyEvent`, so that a call can be
      // reopened after its turn has ended.
      this.events.apply({ type: "tool_status_changed", toolUseId, status: "awaiting_action" });
      view.reopenToolCall(toolUseId);
    }
  }

  /** The thread goes on while the agent waits for an answer, or a later message for its turn. */
  private settleIntent() {
    const { operations, view } = this.thread;
    if (operations.requiredAction || this.hasLiveAwaitingActionTool) return;
    const newest = view.messages.findLast(isStarter);
    // A newer message than the one this turn answers still waits for its own turn, so the thread's
    // intent stays as it is.
    const isWaiting = newest && newest.id !== this.state.activeTurn?.userMessageId;
    if (!isWaiting) this.markDesiredStreamStoppedLocal();
  }

  private requestStop(): Promise<void> {
    const json = { threadId: this.thread.threadId };
    const forget = () => {
      // An older request that settles late must not clear a newer one.
      if (this.pendingServerStop === stop) this.pendingServerStop = null;
    };
    // A failed request settles like a successful one, so whoever waits for it goes on either way.
    const stop = this.runtime.api.rpc.post("/chat/stop", { json }).then(forget, forget);
    this.pendingServerStop = stop;
    return stop;
  }

  private saveIntent(intent: StreamIntent) {
    const { db } = this.runtime;
    // The async wrapper turns an error thrown at once into a rejection, which is dropped below.
    // The local intent holds even if saving fails.
    const save = async () =>
      db.update("threads", { desired_stream: intent }, "id = ?", [this.thread.threadId]);
    save().catch(() => {});
  }

  private record(name: string, info: object) {
    this.runtime.debug.recordTransition(name, { threadId: this.thread.threadId, ...info });
  }
}
