/*
 * Works out which question of a thread is open, sends the user's answer back into the stream, and
 * holds the stores and watched rows that tool calls are shown from. A question comes from the
 * mock, from a segment that awaits an action, or from the stream's announcement, in that order. An
 * answer is first recorded locally through `decide`, may then run a tool on this device, and at
 * last resumes the run with the decision. The watches on rows and diffs keep the `threadId` of the
 * moment they were set up, so another thread needs new ones.
 */
import { t } from "@lingui/core/macro";
import { action, autorun, computed, observable, observableRef, reaction, runInAction } from "mobx";
import { attempt } from "../../../../attempt.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import { selectAutomationToolSegments } from "../../../../sync/queries/segments.ts";
import { selectChildThreads } from "../../../../sync/queries/threads.ts";
import { automationNamesFromToolCall } from "../../../../tools/automation-names.ts";
import type { ChildThread } from "../../../../tools/child-thread-display.ts";
import { normalizeToolInput } from "../../../../tools/tool-input.ts";
import type { NewerText } from "../../../../types/changes.ts";
import {
  isRejection,
  type JsonRecord,
  type RequiredAction,
  type RequiredActionAssignee,
  type RequiredActionButton,
  rejectedText,
  supersededText,
  type ToolCallStatus,
} from "../../../../types/chat.ts";
import { expectOkResponse } from "../../../ground/api/responses.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import {
  applyTurnDiff,
  buildFileEditCardState,
  type FileEditCardState,
} from "../../tool-calls/cards/file-edit-card.ts";
import {
  createToolCallStore,
  toolCallStoreClass,
} from "../../tool-calls/create-tool-call-store.ts";
import type { ToolCallStore } from "../../tool-calls/tool-call-store.ts";
import type { ThreadMessage } from "../records/messages.ts";
import {
  isToolCall,
  type Segment,
  type SegmentRow,
  segmentFromRow,
  type ToolCallSegment,
} from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import {
  assigneeMatches,
  buttonsOf,
  DEFAULT_NEGATIVE_ELEMENT_ID,
  defaultNegativeButtonFor,
  primaryButtonOf,
} from "./required-action.ts";
import { type MessageAt, newerTextIn, ThreadUndo } from "./thread-undo.ts";

interface MockQuestion {
  call: ToolCallSegment;
  /**
   * Gets the id of the pressed element. While a mock is set, `respondToRequiredAction` hands the
   * answer here and touches neither the stream nor the recorded decisions.
   */
  answer(decision: string): void;
}

/** What the user does to a thread's tool calls: answers the agent's questions, and takes changes back. */
export class ThreadOperations {
  readonly undo: ThreadUndo;
  /**
   * Keyed by tool call id. Each store also gets this map as its `owningMap`, so the map must stay
   * the same object: empty it, but don't replace it.
   */
  readonly toolStores = new Map<string, ToolCallStore>();
  /** The statuses that calls were given here. A call among them is not answered again. */
  readonly requiredActionDecisions = observable.map<string, ToolCallStatus>();
  /**
   * Observed by reference, so new rows must come as a new array; a push into the old one would
   * notify nobody.
   */
  @observableRef accessor childThreads: readonly ChildThread[] = [];
  @observableRef accessor automationNameMap: ReadonlyMap<string, string> = new Map();
  /** A question that the stream has announced, which no segment may show yet. */
  @observableRef accessor liveRequiredAction: RequiredAction | null = null;
  /** A developer's made-up question, which comes before any real one. */
  @observableRef accessor mockQuestion: MockQuestion | null = null;
  /**
   * Set while `revertMessage` is under way, and null again once it ends, whether it succeeded or
   * threw.
   */
  @observable accessor revertingMessageId: string | null = null;
  /** An address that the thread asks its tab to open. */
  @observable accessor requestedBrowserUrl: string | null = null;
  /**
   * One map for the stores created here, so what is kept in it outlives a store that is replaced
   * by one of another class.
   */
  private readonly askedAt = new Map<string, number>();
  private readonly expiredCallIds = new Set<string>();

  constructor(private readonly thread: Thread) {
    this.undo = new ThreadUndo(thread);
  }

  /**
   * The segment's own copy wins. The announced action fills the gap until a segment carries it,
   * and is null again as soon as `decide` has recorded an answer.
   */
  @computed get requiredAction(): RequiredAction | null {
    return this.askingCall?.meta?.requiredAction ?? this.liveRequiredAction;
  }

  /**
   * The call to show as asking. When only the stream has announced the question, the matching
   * visible call is copied with the status and action it doesn't carry yet; the original segment
   * stays unchanged. A call that already has its own action is returned as it is, and null means
   * that no such call is visible.
   */
  @computed get pendingRequiredActionTool(): ToolCallSegment | null {
    const requiredAction = this.liveRequiredAction;
    if (this.askingCall || !requiredAction) return this.askingCall;
    const call = findCall(this.thread.view.visibleMessages, requiredAction.toolCallId)?.call;
    if (!call || call.meta?.requiredAction) return call ?? null;
    return { ...call, status: "awaiting_action", meta: { ...call.meta, requiredAction } };
  }

  get requiredActionAssigneeContext() {
    const { computer, session } = this.thread.runtime;
    return { deviceComputerId: computer.deviceComputerId, userId: session.user?.id ?? null };
  }

  /**
   * False without a question, and also when the question is meant for another user or computer.
   * Such a question can still be declined, see `respondToRequiredAction`.
   */
  @computed get isRequiredActionInteractive(): boolean {
    const asked = this.requiredAction;
    return asked !== null && this.matchesRequiredActionAssignee(asked.assignee);
  }

  /**
   * Child threads come last, so for an id in both lists the title from `childThreads` wins.
   */
  @computed get threadTitleMap(): Map<string, string | null> {
    const threads = [...this.thread.runtime.thread.list.threads, ...this.childThreads];
    return new Map(threads.map(({ id, title }) => [id, title]));
  }

  setupChildThreadsWatch(): Disposer {
    const { runtime, threadId } = this.thread;
    const onRows = (rows: SqlRow[]) => {
      // A row without a status counts as idle, so readers of `childThreads` need no case for null.
      this.childThreads = rows.map(
        (row) => ({ ...row, status: row.status ?? "idle" }) as ChildThread,
      );
    };
    return runtime.db.watchQuery(() => selectChildThreads(threadId), onRows, runInAction);
  }

  setupAutomationNamesWatch(): Disposer {
    const { runtime, threadId } = this.thread;
    const onRows = (rows: SqlRow[]) => {
      // Each row is parsed within its own `attempt`, so one bad row doesn't cost the names of the
      // others. Rows that give no tool call are skipped below, and for a name key that occurs
      // twice the later row wins.
      const calls = rows.map((row) => attempt(() => segmentFromRow(row as unknown as SegmentRow)));
      this.automationNameMap = new Map(
        calls.flatMap((call) =>
          call && isToolCall(call) ? [...automationNamesFromToolCall(call)] : [],
        ),
      );
    };
    return runtime.db.watchQuery(() => selectAutomationToolSegments(threadId), onRows, runInAction);
  }

  setupTurnChangeDiffs(): Disposer {
    const { runtime, threadId } = this.thread;
    const { diffs } = runtime.changes;
    // The messages come first, and a reply that writes many files needs no look at all of them for each.
    const stop = autorun(() => diffs.ensureForThread(threadId), { delay: 200 });
    // The autorun stops first; otherwise a delayed run could ask for the diffs again after they
    // were cancelled.
    return () => {
      stop();
      diffs.cancelForThread(threadId);
    };
  }

  /** Forgets what is held about a question once the rows say that it was answered, wherever. */
  setupRequiredActionDecisionsPrune(): Disposer {
    const { composer, stream, view } = this.thread;
    const unsentId = () => stream.session.preStreamError?.decisions?.[0]?.toolCallId;
    // A status set locally in `toolStatusOverrides` is no proof that the rows have the answer, so
    // such a call isn't counted yet. Neither is one that isn't among the messages, or that still
    // awaits its action.
    const isAnswered = (id: string | undefined): id is string => {
      if (!id || view.toolStatusOverrides.has(id)) return false;
      const status = findCall(view.messages, id)?.call.status;
      return status !== undefined && status !== "awaiting_action";
    };
    // The data function builds a new array at each run, so the effect also runs for an empty list,
    // where the loop does nothing. An id may come from more than one source and so occur twice;
    // deleting it again is harmless.
    return reaction(
      () =>
        [
          ...this.requiredActionDecisions.keys(),
          this.liveRequiredAction?.toolCallId,
          unsentId(),
        ].filter(isAnswered),
      (ids) => {
        for (const id of ids) {
          this.requiredActionDecisions.delete(id);
          if (id === this.liveRequiredAction?.toolCallId) this.liveRequiredAction = null;
          // The error of an unsent answer is about the same call, so it has no more use once that
          // call was answered.
          if (id === unsentId()) composer.dismissError();
        }
      },
    );
  }

  getOrCreateToolStore(toolCallId: string, call: ToolCallSegment): ToolCallStore {
    const known = this.toolStores.get(toolCallId);
    // The class that fits a call can change as its segment does. A store is reused only while its
    // class is still the right one; otherwise a new store takes its place under the same id.
    if (known?.constructor === toolCallStoreClass(call)) return known;
    const store = createToolCallStore(call, {
      runtime: this.thread.runtime,
      // Passed as functions, since these collections are replaced as a whole: a store that was
      // given the value itself would keep the old one.
      getChildThreads: () => this.childThreads,
      getAutomationNames: () => this.automationNameMap,
      getThreadTitles: () => this.threadTitleMap,
      askedAt: this.askedAt,
    });
    store.owningMap = this.toolStores;
    this.toolStores.set(toolCallId, store);
    return store;
  }

  clearToolStores() {
    // Each store's pending release is cancelled before the map lets go of it, so that none fires
    // for a map that has been refilled since.
    for (const store of this.toolStores.values()) store.cancelRelease();
    this.toolStores.clear();
  }

  /**
   * Builds the state from the call alone, then improves it by stage. A running call shows its text
   * as far as the stream reveals it. A call past that stage looks for the recorded change of its
   * message and path, and takes the full diff if that can be read, else the line counts if known,
   * else what the call itself says.
   */
  getFileEditCardState(call: ToolCallSegment): FileEditCardState {
    const { runtime, stream } = this.thread;
    const state = buildFileEditCardState(call, runtime.drive.data.driveItemNameMap);
    if (state.isRunning)
      return { ...state, codeText: stream.revealToolContent(call.id, state.codeText) };
    // An earlier or a later call may have changed the file that this one has failed to.
    if (state.isTerminal || call.status === "awaiting_action") return state;
    // A segment may lack its message id, in which case the settled messages are searched for the
    // call.
    const messageId = call.messageId ?? this.messageIdForToolCall(call.id);
    const { diffs, index } = runtime.changes;
    const row = messageId && index.pathOfMessage(messageId, state.containerId, state.path);
    if (!row) return state;
    const diff = diffs.read(row);
    if (diff) return applyTurnDiff(state, diff);
    return { ...state, lineStats: diffs.lineStats.get(row.id) ?? state.lineStats };
  }

  resolveFileEditForOpen(_call: ToolCallSegment, state: FileEditCardState) {
    return { containerId: state.containerId ?? null };
  }

  /**
   * Returns the object to its state for a thread with nothing loaded. The tool stores go through
   * `clearToolStores` rather than a bare `clear` on the map, so that their releases are cancelled
   * too.
   */
  @action clear() {
    this.clearToolStores();
    this.askedAt.clear();
    this.expiredCallIds.clear();
    this.liveRequiredAction = this.revertingMessageId = this.requestedBrowserUrl = null;
    this.childThreads = [];
    this.automationNameMap = new Map();
    this.requiredActionDecisions.clear();
    this.undo.clear();
  }

  matchesRequiredActionAssignee(assignee: RequiredActionAssignee | undefined): boolean {
    const { deviceComputerId, userId } = this.requiredActionAssigneeContext;
    return assigneeMatches(assignee, deviceComputerId, userId);
  }

  /**
   * Two checks in order: the question must be meant for this user and device, and a button that
   * runs a client tool needs that tool here. Only the second refusal has a reason to show. A
   * button without a client tool passes once the first check does.
   */
  requiredActionButtonGate(elementId: string): { enabled: boolean; reason?: string } {
    if (!this.isRequiredActionInteractive) return { enabled: false };
    const tool = clientToolOf(this.buttonWithId(elementId));
    if (!tool || this.canRunTool(tool)) return { enabled: true };
    return { enabled: false, reason: t`This action isn't available on this device.` };
  }

  canRunRequiredActionButton(elementId: string): boolean {
    return this.requiredActionButtonGate(elementId).enabled;
  }

  @action handleToolActionRequired(requiredAction: RequiredAction) {
    const { stream } = this.thread;
    // An update that the stream no longer accepts must not set `liveRequiredAction` either, or a
    // question would open that belongs to no running turn.
    if (!stream.canAcceptStreamUpdate()) return;
    this.liveRequiredAction = requiredAction;
    stream.applyEvent({ type: "tool_action_required", requiredAction });
    stream.publishActiveTurnToView();
  }

  /** The first answer counts. One that does not reach the service is taken back by the stream. */
  @action async respondToRequiredAction(
    elementId: string,
    givenInput?: JsonRecord,
    givenToolCallId?: string,
  ): Promise<void> {
    if (this.mockQuestion) return this.mockQuestion.answer(elementId);
    const { stream, threadId } = this.thread;
    const asked = this.requiredAction;
    const toolCallId = givenToolCallId ?? asked?.toolCallId;
    // `decide` puts the call into `requiredActionDecisions` before anything is awaited, so a
    // second press finds it here and ends. The entry must go again before the call can be answered
    // anew.
    if (!asked || !toolCallId || this.requiredActionDecisions.has(toolCallId)) return;
    // Declining with the default negative is open to anyone who sees the question; other answers
    // need the right assignee. Expiry relies on this, as it answers with the default negative
    // button.
    if (elementId !== DEFAULT_NEGATIVE_ELEMENT_ID && !this.isRequiredActionInteractive) return;

    // The button must be looked up before `decide`, which clears `liveRequiredAction`; afterwards
    // `buttonWithId` may find no question to search.
    const button = this.buttonWithId(elementId);
    // Input given by the caller replaces the button's own input entirely; the two are not merged.
    const decision = { toolCallId, elementId, input: givenInput ?? button?.input };
    const isRejected = isRejection(decision);
    // Shown at once, without waiting for the service: a rejected call ends as an error with the
    // rejection text, an accepted one goes on as running.
    if (isRejected) this.decide(toolCallId, "error", rejectedText);
    else this.decide(toolCallId, "running");
    // The end of the run that asked may still be on its way, and would end the next one.
    stream.session.abort();
    stream.markDesiredStreamRunningLocal();
    stream.resume();

    if (!isRejected && asked.toolName === "mode_request") this.applyApprovedModeRequest(toolCallId);
    const tool = isRejected ? null : clientToolOf(button);
    // Awaited, so the run resumes only after the tool has finished on this device. A result marked
    // as an error is shown to the user but doesn't hold back the decision.
    if (tool && this.canRunTool(tool)) await this.runClientTool(tool, toolCallId, decision.input);
    // During the wait the user may have gone to another thread or the stream may have gone idle.
    // Attaching then would resume a run that is no longer wanted here.
    if (this.thread.threadId !== threadId || stream.state.streamState === "idle") return;
    stream.session.attach(threadId, { type: "resume", decisions: [decision] });
  }

  /**
   * The result says whether the press was used, not whether the answer arrived: the answer itself
   * goes on in the background. False means that there was no question, no primary button, or
   * another assignee.
   */
  pressRequiredActionPrimary(): boolean {
    const button = this.requiredAction && primaryButtonOf(this.requiredAction);
    if (!button || !this.isRequiredActionInteractive) return false;
    void this.respondToRequiredAction(button.id, button.input);
    return true;
  }

  /**
   * Unlike the primary press, this has no check of the assignee, and it works without a negative
   * button among the action's own, since `defaultNegativeButtonFor` supplies one.
   */
  pressRequiredActionDefaultNegative(): boolean {
    if (!this.requiredAction) return false;
    const { id, input } = defaultNegativeButtonFor(this.requiredAction);
    void this.respondToRequiredAction(id, input);
    return true;
  }

  /** Once only: when that answer fails and is taken back, the call has still no time left. */
  expireRequiredAction(toolCallId: string) {
    if (this.requiredAction?.toolCallId !== toolCallId || this.expiredCallIds.has(toolCallId))
      return;
    // Noted before the press, so that a further expiry of the same call ends at the check above
    // even if the question opens again.
    this.expiredCallIds.add(toolCallId);
    this.pressRequiredActionDefaultNegative();
  }

  @action supersedeRequiredActionForNewTurn() {
    // Closes an open question as an error with the superseded text. No decision is sent from here,
    // in contrast to a rejection by the user.
    if (this.requiredAction) this.decide(this.requiredAction.toolCallId, "error", supersededText);
  }

  messageIdForToolCall(toolCallId: string): string | null {
    return findCall(this.thread.view.messages, toolCallId)?.messageId ?? null;
  }

  hasPendingChangesAfterMessage(messageId: string): boolean {
    return this.undo.hasChangesAfterMessage(messageId);
  }

  /**
   * Needs restorable paths, a turn that isn't streaming, and a message that the composer hasn't
   * faded out.
   */
  canRevert({ message, index }: MessageAt): boolean {
    const { composer, display, runtime } = this.thread;
    if (!runtime.changes.hasRestorablePathsForMessage(message.id)) return false;
    return !display.turnStatus.isStreaming && !composer.isMessageFadedOut(index);
  }

  @action setRevertingMessageId(messageId: string | null) {
    this.revertingMessageId = messageId;
  }

  /**
   * Takes the drive back to before a message; throws when that fails. Without `force` it answers what others
   * have written since, if anything, and leaves all files as they are.
   */
  async revertMessage(messageId: string, { force = false } = {}): Promise<NewerText | null> {
    const { runtime, threadId } = this.thread;
    const spaceId = runtime.space.currentSpaceId;
    // Without a current space nothing is requested, and the null is the same as after a revert
    // that went through.
    if (!spaceId) return null;
    this.setRevertingMessageId(messageId);
    try {
      // The request waits for `decisionsSent`, so that the revert doesn't overtake decisions still
      // on their way to the service.
      await runtime.changes.service.decisionsSent();
      const request = { param: { spaceId }, json: { threadId, messageId, force } };
      const response = await runtime.api.rpc.post("/spaces/:spaceId/drive/revert", request);
      // Comes before `expectOkResponse`, since a refusal because of newer text is an answer for
      // the caller, while other failed responses must throw.
      const newerText = await newerTextIn(response);
      if (!newerText) await expectOkResponse(response);
      return newerText;
    } finally {
      this.setRevertingMessageId(null);
    }
  }

  /** The settled messages are looked through apart, since the live one changes in every frame. */
  @computed private get askingCall(): ToolCallSegment | null {
    if (this.mockQuestion) return this.mockQuestion.call;
    return this.settledAskingCall ?? this.thread.view.liveMessage?.segments.find(isAsking) ?? null;
  }

  @computed private get settledAskingCall(): ToolCallSegment | undefined {
    const { livePlace, messages } = this.thread.view;
    // A live message that stands over a saved one replaces it. The saved copy may still hold the
    // old awaiting status, so it is left out and the live version is judged by `askingCall`
    // instead.
    const covered = livePlace?.kind === "over" ? livePlace.saved : null;
    // Searched from the start, so with several open questions the earliest one is asked first.
    const asking = messages.find((row) => row !== covered && row.segments.some(isAsking));
    return asking?.segments.find(isAsking);
  }

  private buttonWithId(elementId: string): RequiredActionButton | undefined {
    const action = this.requiredAction;
    // The default negative is added at the end, as it may not be among the action's buttons. If
    // one of them has the same id, that one is found first.
    const buttons = action ? [...buttonsOf(action), defaultNegativeButtonFor(action)] : [];
    return buttons.find(({ id }) => id === elementId);
  }

  private canRunTool(name: string): boolean {
    return this.thread.runtime.toolExecutor.supportedTools().includes(name);
  }

  /**
   * The one place where a call's local status is settled. The announcement is dropped, the
   * decision recorded, and the status given to both the view and the stream, because the call may
   * be in the settled messages or in the live one. Leaving one out could show the question again.
   */
  private decide(toolCallId: string, status: ToolCallStatus, errorText?: string) {
    this.liveRequiredAction = null;
    this.requiredActionDecisions.set(toolCallId, status);
    this.thread.view.updateToolStatus(toolCallId, status, errorText);
    this.thread.stream.updateToolCallStatus(toolCallId, status, errorText);
  }

  private applyApprovedModeRequest(toolCallId: string) {
    const { composer, view } = this.thread;
    const { target } = normalizeToolInput(
      findCall(view.visibleMessages, toolCallId)?.call.input ?? {},
    );
    // Other targets leave the mode as it is, as does a call that isn't found, whose input then
    // counts as empty.
    if (target === "ask" || target === "work") composer.input.setMode(target);
  }

  /**
   * Takes the thread id before the wait, so the tool runs in the context of the thread that asked.
   */
  private async runClientTool(toolName: string, toolCallId: string, input: JsonRecord = {}) {
    const { runtime, threadId } = this.thread;
    const context = { source: "thread", threadId } as const;
    const result = await runtime.toolExecutor.execute({ toolCallId, toolName, input, context });
    if (result.isError) runtime.toast.error(result.content);
  }
}

function isAsking(segment: Segment): segment is ToolCallSegment {
  // The status alone isn't enough: a call may await its action before the action itself has
  // reached the segment. Until then `liveRequiredAction` has to supply it.
  return (
    isToolCall(segment) &&
    segment.status === "awaiting_action" &&
    Boolean(segment.meta?.requiredAction)
  );
}

function clientToolOf(button: RequiredActionButton | undefined): string | null {
  // Other kinds of target, and a missing button, give null, which callers take as nothing to run
  // on this device.
  return button?.target?.type === "tovane" ? button.target.name : null;
}

/** From the end, where the calls are that somebody asks for. */
function findCall(messages: readonly ThreadMessage[], toolCallId: string) {
  const isWanted = (segment: Segment): segment is ToolCallSegment =>
    isToolCall(segment) && segment.id === toolCallId;
  const message = messages.findLast(({ segments }) => segments.some(isWanted));
  const call = message?.segments.findLast(isWanted);
  return message && call && { messageId: message.id, call };
}
