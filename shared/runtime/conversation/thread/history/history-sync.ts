import { action, compareShallow, observableRef, reaction } from "mobx";
import { selectStreamingMirrorMessage } from "../../../../sync/queries/mirrored-replies.ts";
import { readRows } from "../../../ground/db/read-rows.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { type ThreadMessage, toLocalMessageRow, toThreadMessages } from "../records/messages.ts";
import { isToolCall, type ToolCallSegment } from "../records/segments.ts";
import type { Thread } from "../thread.ts";
import { isOrdered, isReply } from "../view/visible-messages.ts";

/** Hands what is read from the local tables to the view, and takes from it what has been deleted. */
export class ThreadHistorySync {
  /** A reply that streamed on this device, and whose saved row has not come. */
  @observableRef private accessor localCopy: ThreadMessage | null = null;

  constructor(private readonly thread: Thread) {}

  get latestUserMessageId(): string | undefined {
    return this.thread.view.messages.findLast(({ role }) => role === "user")?.id;
  }

  /** Whether the newest message has its saved reply, or says itself that it wasn't sent. */
  get isLastMessageSettled(): boolean {
    const last = this.thread.view.messages.findLast(
      ({ role, isLocalHandoff }) => role !== "system" && !isLocalHandoff,
    );
    return last?.role === "assistant" || last?.send_status === "failed";
  }

  /** The copy is read once: from then on the stream itself knows more than it does. */
  setupLocalCopyRestore(): Disposer {
    const { runtime, threadId } = this.thread;
    let isWanted = true;
    const remember = action((rows: Record<string, unknown>[]) => {
      if (isWanted) this.localCopy = toThreadMessages(rows.map(toLocalMessageRow))[0] ?? null;
    });
    readRows(runtime.db, selectStreamingMirrorMessage(threadId)).then(remember, () => {});
    const stop = reaction(
      () => this.localCopy && this.localCopy.reply_to_message_id === this.latestUserMessageId,
      (answersLatest) => answersLatest && this.showLocalCopy(),
    );
    return () => {
      isWanted = false;
      stop();
      this.clear();
    };
  }

  setupServerDeleteReaction(): Disposer {
    const { runtime, stream, view } = this.thread;
    const removed = new Set<string>();
    const stopRemoving = reaction(
      () => this.serverDeletedIds(),
      (ids) => {
        if (ids.includes(this.liveMessageId ?? "")) stream.discardLiveTurnForTruncation();
        view.removeByIds(ids);
        for (const id of ids) removed.add(id);
      },
      { fireImmediately: true, equals: compareShallow },
    );
    // The deletion of a whole thread can be taken back. Its pages are read anew then.
    const stopReclaiming = reaction(
      () => runtime.instant.returnCount,
      () => {
        for (const id of removed) {
          if (runtime.instant.isDeleted("messages", id)) continue;
          removed.delete(id);
          view.reclaimSuppressedId(id);
        }
      },
    );
    return () => {
      stopRemoving();
      stopReclaiming();
    };
  }

  @action clear() {
    this.localCopy = null;
  }

  /** Takes the messages of one page; those of the others stay. */
  @action syncMessages(page: readonly ThreadMessage[]) {
    const { composer, runtime, stream, view } = this.thread;
    const messages = page.filter(
      ({ id }) => !runtime.instant.isDeleted("messages", id) && !view.isSuppressed(id),
    );
    const isPending = (message: ThreadMessage) => message.role === "user" && !isOrdered(message);
    const savedLive = messages.find((row) => row.id === this.liveMessageId && isReply(row));

    if (savedLive && this.isAnsweredElsewhere(savedLive)) stream.discardLiveTurnForTruncation();
    if (messages.length > 0) stream.debugSource = "DB";
    view.setCanonicalRows(messages.filter((message) => !isPending(message)));
    for (const message of messages.filter(isPending)) this.addPending(message);
    composer.syncInputConfigFromHierarchy();
    if (!savedLive) return;
    stream.healTextSegmentsFromSaved(savedLive);
    if (stream.state.hasStreamEnded && !view.activeTurn) stream.state.forgetTurn();
  }

  /**
   * For messages that sync has taken away; word of their deletion may never have come. They show
   * again if sync brings them back.
   */
  @action dropGone(ids: readonly string[]) {
    const { view } = this.thread;
    const shown = ids.filter((id) => !view.isSuppressed(id));
    view.removeByIds(shown);
    for (const id of shown) view.reclaimSuppressedId(id);
  }

  private get liveMessageId(): string | null {
    return this.thread.stream.state.assistantMessageId;
  }

  /** The run that ended here with a question is outdated then, though its last words may still show. */
  private isAnsweredElsewhere(saved: ThreadMessage): boolean {
    const { events, state } = this.thread.stream;
    const wasAsking = (call: ToolCallSegment) =>
      events.toolSegment(call.id)?.status === "awaiting_action";
    return (
      state.hasStreamEnded &&
      saved.segments
        .filter(isToolCall)
        .some((call) => call.status !== "awaiting_action" && wasAsking(call))
    );
  }

  private showLocalCopy() {
    const { stream, view } = this.thread;
    const copy = this.localCopy;
    this.localCopy = null;
    if (!copy) return;
    const { id, reply_to_message_id: starterId } = copy;
    const { state } = stream;
    if (state.streamState === "idle" && !view.activeTurn) {
      view.hydrateActiveTurn(copy, starterId);
      view.finishActiveTurn();
    } else if (state.activeTurn?.userMessageId === starterId && !state.assistantMessageId) {
      // A watch has begun, but may never get a word: the run can be over, or the service away.
      if (stream.session.isSending) return;
      view.hydrateActiveTurn(copy, starterId);
      state.setAssistantMessageId(id);
    }
  }

  /** A message's row can be read before its text is there. */
  private addPending(message: ThreadMessage) {
    const { view } = this.thread;
    const shown = view.pendingUserRows.get(message.id);
    const { segments, files } = message.segments.length === 0 && shown ? shown : message;
    view.appendUserMessage({ ...message, segments, files: message.files ?? files });
  }

  private serverDeletedIds(): string[] {
    const { runtime, stream, view } = this.thread;
    const { liveMessageId } = this;
    // A turn that runs again may take the id of the reply that was deleted for it.
    const startedAt = stream.state.activeTurn?.startedAt ?? 0;
    const ids = view.messages.map(({ id }) => id).filter((id) => id !== liveMessageId);
    const deleted = ids.filter((id) => runtime.instant.isDeleted("messages", id));
    const liveDeletedAt = liveMessageId
      ? runtime.instant.deletedAt("messages", liveMessageId)
      : null;
    const isLiveDeleted = liveMessageId && liveDeletedAt !== null && liveDeletedAt >= startedAt;
    return isLiveDeleted ? [...deleted, liveMessageId] : deleted;
  }
}
