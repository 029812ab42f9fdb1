/*
 * Holds what a thread shows and decides, whenever sync or the stream brings something, which form
 * of a message wins. Synced rows enter through `setCanonicalRows`, which fits each to its earlier
 * form and to statuses set here, then checks whether the live reply can give way. The live reply
 * is started or hydrated, grows by stream updates, and ends either when a saved row covers it or
 * when `finishActiveTurn` turns it into a row. Rows are replaced and not changed in place, and
 * unchanged ones keep their identity, so that observers wake only for real changes.
 */
import { action, computed, observable, observableRef } from "mobx";
import { compareMessageOrder } from "../../../../sync/message-order.ts";
import type { ToolCallStatus } from "../../../../types/chat.ts";
import { mergeSegments } from "../records/merge-segments.ts";
import { sameThreadMessage, sameThreadMessages, type ThreadMessage } from "../records/messages.ts";
import { isToolCall, type Segment, type ToolCallSegment } from "../records/segments.ts";
import { GrowingSegments } from "./growing-segments.ts";
import {
  adoptReply,
  adoptUserContent,
  asHandoff,
  compareSavedTurn,
  findSavedReply,
  handoffTargetOf,
  withToolCalls,
} from "./saved-rows.ts";
import {
  isOrdered,
  isReply,
  type LivePlace,
  liveMessageAt,
  placeLiveTurn,
  replyTargetOf,
  type SettledMessages,
  STREAMING_MESSAGE_ID,
  settleMessages,
} from "./visible-messages.ts";

type MaybeId = string | null | undefined;

/**
 * The messages of a thread, from three sources: saved rows, user messages that the service has not
 * numbered yet, and the live reply. While a reply streams, `liveMessage` and `visibleMessages`
 * change in every frame and `messages` does not: whatever goes through all messages reads that.
 */
export class ThreadView {
  /** Saved rows, and replies that have ended here before their saved copy came. */
  @observableRef accessor canonicalRows: readonly ThreadMessage[] = [];
  /**
   * Shallow, so that rows stay the plain objects that were put in. Insertion order is the order of
   * `pendingUserMessages`.
   */
  readonly pendingUserRows = observable.map<string, ThreadMessage>({}, { deep: false });
  /** Statuses set here, which hold while the saved call still waits for an answer. */
  readonly toolStatusOverrides = observable.map<string, ToolCallStatus>();
  /** Messages removed here, which sync may still bring for a while. */
  readonly suppressedIds = observable.set<string>();
  /** User messages whose reply started on this device. */
  readonly seenLocallyIds = observable.set<string>();
  /**
   * Its id is `STREAMING_MESSAGE_ID` as long as no usable id is known. Each change puts a new
   * object here.
   */
  @observableRef accessor activeTurn: ThreadMessage | null = null;
  /**
   * The message that the live reply answers. Later stream updates may come without it, so it is
   * kept apart from the turn.
   */
  @observable accessor activeTurnUserMessageId: string | null = null;
  /**
   * A live reply without segments is shown only while this is set.
   */
  @observable accessor showEmptyActiveTurn = false;

  /**
   * Not observable: the texts reach observers through the calls that `overridden` copies them
   * into.
   */
  private readonly overrideErrorTexts = new Map<string, string | undefined>();
  /**
   * Belongs to the live reply only while its `list` is the very array in `activeTurn.segments`.
   */
  private liveSegments = new GrowingSegments([]);

  /** All messages but the live reply. */
  get messages(): readonly ThreadMessage[] {
    return this.settled.list;
  }

  /** The live reply as it is shown: laid over its saved row, if it has one. */
  @computed get liveMessage(): ThreadMessage | null {
    const { livePlace, activeTurn } = this;
    if (!livePlace || !activeTurn) return null;
    return liveMessageAt(livePlace, activeTurn, this.activeTurnUserMessageId);
  }

  /** Where `liveMessage` stands in `messages`; does not change as the reply grows. */
  @computed get livePlace(): LivePlace | null {
    const id = this.shownLiveId;
    return id === null ? null : placeLiveTurn(this.settled, id, this.activeTurnUserMessageId);
  }

  /**
   * A live reply that lies over its saved row replaces that one entry; otherwise it is inserted
   * and nothing is removed. `toSpliced` copies, so `messages` stays as it was.
   */
  @computed get visibleMessages(): readonly ThreadMessage[] {
    const { livePlace, liveMessage, messages } = this;
    if (!livePlace || !liveMessage) return messages;
    return messages.toSpliced(livePlace.index, livePlace.kind === "over" ? 1 : 0, liveMessage);
  }

  get pendingUserMessages(): ThreadMessage[] {
    return [...this.pendingUserRows.values()];
  }

  @computed private get settled(): SettledMessages {
    return settleMessages(this.canonicalRows, this.pendingUserMessages);
  }

  @computed private get messageIds(): ReadonlySet<string> {
    return new Set(this.messages.map(({ id }) => id));
  }

  /**
   * `activeTurn` is a new object in every frame. This computed string changes only with the id,
   * which is what keeps observers of `hasMessage` quiet.
   */
  @computed private get activeId(): string | undefined {
    return this.activeTurn?.id;
  }

  /**
   * Like `activeId`, it shields what depends on it, here `livePlace`, from the growth of the
   * reply.
   */
  @computed private get shownLiveId(): string | null {
    const turn = this.activeTurn;
    return turn && (turn.segments.length > 0 || this.showEmptyActiveTurn) ? turn.id : null;
  }

  /** Who observes it hears nothing of the live reply that grows. */
  hasMessage(id: string): boolean {
    return this.activeId === id || this.messageIds.has(id);
  }

  @action clear() {
    this.canonicalRows = [];
    this.pendingUserRows.clear();
    this.toolStatusOverrides.clear();
    this.overrideErrorTexts.clear();
    this.suppressedIds.clear();
    this.seenLocallyIds.clear();
    this.discardActiveTurn();
  }

  /** Rows that are not among these stay: they may only have left the loaded window. */
  @action setCanonicalRows(rows: readonly ThreadMessage[]) {
    const previousRows = new Map(this.canonicalRows.map((row) => [row.id, row]));
    // A reply that comes without segments is left out here, so an earlier form of it that has
    // content counts as not delivered and is kept below.
    const admitted = rows
      .filter((row) => !row.isLocalMessageCache && !this.isSuppressed(row.id))
      .filter((row) => !isReply(row) || row.segments.length > 0)
      .map((row) => this.admit(row, previousRows.get(row.id)));
    for (const { id } of admitted) {
      previousRows.delete(id);
      this.pendingUserRows.delete(id);
    }
    // Of the rows that sync did not bring, numbered ones stay, and so do replies with content that
    // ended here and have no number yet. An unnumbered user row goes.
    const kept = [...previousRows.values()].filter(
      (row) => isOrdered(row) || (isReply(row) && row.segments.length > 0),
    );
    const next = [...admitted, ...kept].sort(compareMessageOrder);
    // Keeping the old array on equal content spares a new `settled` and everything computed from
    // it.
    if (!sameThreadMessages(next, this.canonicalRows)) this.canonicalRows = next;
    this.replaceActiveTurnWhenSaved();
  }

  /**
   * An empty set removes every row. Otherwise rows without a turn number stay: with {2}, a row of
   * turn 1 goes, and rows of turn 2 or of none remain.
   */
  @action trimSavedToTurnOrders(turnOrders: ReadonlySet<number>) {
    this.canonicalRows = this.canonicalRows.filter(
      ({ turn_order }) =>
        turnOrders.size > 0 && (typeof turn_order !== "number" || turnOrders.has(turn_order)),
    );
  }

  @action removeByIds(ids: readonly string[]) {
    if (ids.length === 0) return;
    for (const id of ids) {
      this.suppressedIds.add(id);
      this.pendingUserRows.delete(id);
    }
    // The ids must be suppressed before this filter, which reads them from there. They also keep
    // later syncs from bringing the rows back.
    this.canonicalRows = this.canonicalRows.filter(({ id }) => !this.isSuppressed(id));
    if (!this.activeTurn || !ids.includes(this.activeTurn.id)) return;
    this.activeTurn = null;
    this.showEmptyActiveTurn = false;
  }

  isSuppressed(id: string): boolean {
    return this.suppressedIds.has(id);
  }

  /**
   * An id that a reply here uses again must not stay suppressed, or `setCanonicalRows` would keep
   * out its saved row.
   */
  @action reclaimSuppressedId(id: MaybeId) {
    if (id && id !== STREAMING_MESSAGE_ID) this.suppressedIds.delete(id);
  }

  /**
   * Replaces the whole set: a pending message that is not among the rows is gone. Equal rows
   * change nothing.
   */
  @action setPendingUserRows(rows: readonly ThreadMessage[]) {
    const shown = rows.filter(({ id, role }) => role === "user" && !this.isSuppressed(id));
    if (sameThreadMessages(shown, this.pendingUserMessages)) return;
    this.pendingUserRows.replace(shown.map((row) => [row.id, row]));
  }

  @action appendUserMessage(row: ThreadMessage) {
    if (!this.isSuppressed(row.id)) this.pendingUserRows.set(row.id, row);
  }

  @action unregisterPendingUserMessages(ids: readonly string[]) {
    for (const id of ids) this.pendingUserRows.delete(id);
  }

  @action clearPendingUserMessages() {
    this.pendingUserRows.clear();
  }

  isPendingUserMessage(id: string): boolean {
    return this.pendingUserRows.has(id);
  }

  @action markSeenLocally(id: string) {
    this.seenLocallyIds.add(id);
  }

  isSeenLocally(id: string): boolean {
    return this.seenLocallyIds.has(id);
  }

  @action startAssistantTurn(userMessageId: MaybeId, assistantId?: MaybeId, modelId?: MaybeId) {
    // If the saved row with this id answers another message, the reply gets the placeholder id, so
    // that it does not take over that row.
    const isTaken = answersAnother(this.canonicalRow(assistantId), userMessageId);
    const id = (!isTaken && assistantId) || STREAMING_MESSAGE_ID;
    this.reclaimSuppressedId(id);
    this.activeTurnUserMessageId = userMessageId ?? null;
    this.showEmptyActiveTurn = true;
    this.activeTurn = {
      ...emptyReply(id),
      model_id: modelId,
      reply_to_message_id: userMessageId ?? null,
    };
  }

  /** Segments that are not among these stay. */
  @action updateActiveTurnFromStream(
    assistantId: MaybeId,
    userMessageId: MaybeId,
    modelId: MaybeId,
    segments: readonly Segment[],
  ) {
    // An empty update does not open a reply, but for one that is already open it may still bring
    // an id or a target.
    if (segments.length === 0 && !this.activeTurn) return;
    // The id from the stream comes first, then the one in use. A suppressed id is passed over, so
    // a late frame cannot bring a removed message back under it.
    const id =
      [assistantId, this.activeTurn?.id].find((known) => known && !this.isSuppressed(known)) ??
      STREAMING_MESSAGE_ID;
    if (userMessageId) this.activeTurnUserMessageId = userMessageId;
    const turn = this.activeTurn ?? emptyReply(id);
    // `hydrateActiveTurn`, a new turn or a changed tool call puts another array into the turn.
    // Growing the old list further would undo that change.
    if (this.liveSegments.list !== turn.segments) {
      this.liveSegments = new GrowingSegments(turn.segments);
    }
    const next = {
      id,
      model_id: modelId,
      reply_to_message_id: turn.reply_to_message_id ?? this.activeTurnUserMessageId,
      segments: this.liveSegments.add(segments),
    };
    // Compared by identity: `add` returns the same list if nothing changed, so a repeated frame
    // leaves `activeTurn` alone.
    const fields = Object.keys(next) as (keyof typeof next)[];
    if (fields.some((field) => next[field] !== turn[field])) this.activeTurn = { ...turn, ...next };
  }

  @action hydrateActiveTurn(message: ThreadMessage, userMessageId: MaybeId) {
    // What is already shown may be ahead of the message, so it is merged in, but only if it
    // belongs to the same reply.
    const shown = this.activeTurn?.id === message.id ? this.activeTurn.segments : [];
    this.activeTurnUserMessageId = userMessageId ?? null;
    this.showEmptyActiveTurn = true;
    this.activeTurn = {
      ...message,
      role: "assistant",
      isLocalMessageCache: false,
      segments: mergeSegments(message.segments, shown),
    };
  }

  @action setEmptyActiveTurnVisible(isVisible: boolean) {
    this.showEmptyActiveTurn = isVisible;
  }

  @action removeActiveTurnToolCalls(toolCallIds: ReadonlySet<string>) {
    const turn = this.activeTurn;
    if (!turn) return;
    const segments = turn.segments.filter((held) => !isToolCall(held) || !toolCallIds.has(held.id));
    if (segments.length < turn.segments.length) this.activeTurn = { ...turn, segments };
  }

  /** The live reply becomes a row, which stands until its saved copy comes. */
  @action finishActiveTurn() {
    // Both are read first because `discardActiveTurn` clears them.
    const { activeTurn: turn, activeTurnUserMessageId } = this;
    if (!turn) return;
    this.discardActiveTurn();
    // Without a real id, no saved copy could be matched to the row later by id.
    if (turn.id === STREAMING_MESSAGE_ID || turn.segments.length === 0) return;
    this.reclaimSuppressedId(turn.id);
    const target = turn.reply_to_message_id || activeTurnUserMessageId;
    const existing = this.canonicalRow(turn.id);
    // The saved row with this id is the reply to a different message and must not receive these
    // segments.
    if (answersAnother(existing, target)) return;

    const segments = mergeSegments(existing?.segments ?? [], turn.segments);
    // No row from the service exists yet, so the row is made from the live reply. It keeps an
    // earlier `created_at`, if there is one.
    if (!existing || existing.isLocalHandoff) {
      const created_at = existing?.created_at ?? turn.created_at;
      this.putRow(asHandoff({ ...turn, created_at, segments, isLocalHandoff: true }, target));
      return;
    }
    // A saved row holds only the newest segments of a long reply, but keeps its place and outcome.
    const row = compareSavedTurn(existing, turn) ? existing : { ...existing, segments };
    this.putRow(replyTargetOf(row) ? row : asHandoff(row, target));
  }

  @action discardActiveTurn() {
    this.activeTurn = null;
    this.activeTurnUserMessageId = null;
    this.showEmptyActiveTurn = false;
  }

  /**
   * The error text is stored before the calls are updated, because `overridden` looks it up there.
   * Both entries stay so that `withOverrides` can apply them to later syncs.
   */
  @action updateToolStatus(toolCallId: string, status: ToolCallStatus, errorText?: string) {
    this.toolStatusOverrides.set(toolCallId, status);
    if (errorText) this.overrideErrorTexts.set(toolCallId, errorText);
    this.updateToolCall(toolCallId, (call) => this.overridden(call, status));
  }

  /** Takes `updateToolStatus` back: the call waits for an answer again. */
  @action reopenToolCall(toolCallId: string) {
    this.forgetOverride(toolCallId);
    this.updateToolCall(toolCallId, (call) => ({
      ...call,
      status: "awaiting_action",
      errorText: undefined,
    }));
  }

  /**
   * A call can sit in a saved row, a pending one or the live reply, so all three are searched.
   * `withToolCalls` returns rows without the call as the same objects.
   */
  @action updateToolCall(toolCallId: string, change: (call: ToolCallSegment) => ToolCallSegment) {
    const update = (row: ThreadMessage) =>
      withToolCalls(row, (call) => (call.id === toolCallId ? change(call) : call));
    this.canonicalRows = this.canonicalRows.map(update);
    for (const [id, row] of this.pendingUserRows) this.pendingUserRows.set(id, update(row));
    this.activeTurn &&= update(this.activeTurn);
  }

  private admit(synced: ThreadMessage, previous: ThreadMessage | undefined): ThreadMessage {
    if (synced === previous) return synced;
    // Tells `adoptReply` which message the row answers, in case neither the row nor its earlier
    // form says so.
    const liveTarget = synced.id === this.activeTurn?.id ? this.activeTurnUserMessageId : null;
    const row = isReply(synced)
      ? adoptReply(this.withOverrides(synced), previous, liveTarget)
      : adoptUserContent(synced, [this.pendingUserRows.get(synced.id), previous]);
    // Returning the earlier object for equal content is what lets repeated syncs pass unnoticed.
    return previous && sameThreadMessage(previous, row) ? previous : row;
  }

  /**
   * After a local "error", a synced "awaiting_action" is shown as "error". A synced "success" is
   * taken as it is and ends the override, so a later wait for an answer is not hidden by it.
   */
  private withOverrides(row: ThreadMessage): ThreadMessage {
    if (this.toolStatusOverrides.size === 0) return row;
    return withToolCalls(row, (call) => {
      const status = this.toolStatusOverrides.get(call.id);
      if (status && call.status === "awaiting_action") return this.overridden(call, status);
      this.forgetOverride(call.id);
      return call;
    });
  }

  private overridden(call: ToolCallSegment, status: ToolCallStatus): ToolCallSegment {
    return { ...call, status, errorText: this.overrideErrorTexts.get(call.id) ?? call.errorText };
  }

  private forgetOverride(toolCallId: string) {
    this.toolStatusOverrides.delete(toolCallId);
    this.overrideErrorTexts.delete(toolCallId);
  }

  /**
   * Runs after `canonicalRows` is set, since it searches the new rows. A reply with the
   * placeholder id is looked up by the message it answers, any other by its own id.
   */
  private replaceActiveTurnWhenSaved() {
    const { activeTurn: turn, activeTurnUserMessageId: userId } = this;
    if (!turn) return;
    const saved =
      turn.id === STREAMING_MESSAGE_ID && userId
        ? findSavedReply(this.canonicalRows, userId, this.isPendingUserMessage(userId))
        : this.canonicalRow(turn.id);
    if (!saved) return;
    // A saved row without a target counts as the answer to the current message. If it answers
    // another one, the live reply falls back to the placeholder id.
    const id = (handoffTargetOf(saved) ?? userId) === userId ? saved.id : STREAMING_MESSAGE_ID;
    // The id is taken over even if the saved row is still incomplete; from then on the live reply
    // can lie over that row.
    if (id !== turn.id) this.activeTurn = { ...turn, id };
    if (id !== saved.id || !compareSavedTurn(saved, turn)) return;
    // The target is known only from the live reply here, so it must be written to the row before
    // the reply is discarded.
    if (!replyTargetOf(saved)) this.putRow(asHandoff(saved, turn.reply_to_message_id || userId));
    this.discardActiveTurn();
  }

  private canonicalRow(id: MaybeId): ThreadMessage | undefined {
    return this.canonicalRows.findLast((row) => row.id === id);
  }

  /**
   * Replaces the row with the same id, if there is one, and sorts again, as the new form may
   * belong elsewhere.
   */
  private putRow(row: ThreadMessage) {
    if (this.canonicalRow(row.id) === row) return;
    const others = this.canonicalRows.filter(({ id }) => id !== row.id);
    this.canonicalRows = [...others, row].sort(compareMessageOrder);
  }
}

function emptyReply(id: string): ThreadMessage {
  return { id, role: "assistant", created_at: Date.now(), segments: [] };
}

/**
 * An unknown target on either side is no conflict: only two known, different ids give true.
 */
function answersAnother(row: ThreadMessage | undefined, userMessageId: MaybeId): boolean {
  const target = row && replyTargetOf(row);
  return Boolean(target && userMessageId && target !== userMessageId);
}
