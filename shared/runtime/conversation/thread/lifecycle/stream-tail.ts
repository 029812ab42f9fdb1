import { action, compareShallow, reaction } from "mobx";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { StreamEndReason } from "../connection/stream-host.ts";
import { tailDecision } from "../display/derive-turn.ts";
import { isStarter, lastPromptHasOutcome } from "../records/last-turn.ts";
import type { Thread } from "../thread.ts";
import { isReply, replyTargetOf } from "../view/visible-messages.ts";

/** A send that has not been answered for so long is left to sync. */
const stalePreContentMs = 30_000;

/**
 * Keeps the live turn in step with the thread's row: follows a turn that the service runs, and ends
 * one here that the service has long finished.
 */
export class StreamTail {
  /** The stream has told of a failure that the thread's row has yet to bring. */
  isFailureAheadOfRow = false;
  /** The message whose turn has failed. It may have no reply, and yet none is to come. */
  private failedMessageId: string | null = null;
  /** The last run that was followed ended with a question, which any device may answer. */
  private hasEndedAsking = false;
  /** How the thread stood when a settled tail was last watched; once is enough for each. */
  private watchedAt: string | null = null;

  constructor(private readonly thread: Thread) {}

  /** `before` runs ahead of each check. */
  watch(before: () => void): Disposer {
    const { thread } = this;
    const { history, operations, view } = thread;
    const { session, state } = thread.stream;
    return reaction(
      () => [
        state.streamState,
        thread.streamIntent,
        thread.serverStatus,
        session.connection,
        history.hydrated,
        view.messages,
        Boolean(operations.requiredAction),
      ],
      ([streamState, , serverStatus], previous) => {
        if (previous && previous[0] !== streamState) {
          this.hasEndedAsking = Boolean(operations.requiredAction);
          if (state.lastEndReason === "errored" && session.hasTurnFailed) this.noteFailure();
          if (state.lastEndReason === "completed" && !this.hasEndedAsking) this.noteReply();
        }
        before();
        const hasSettled = this.settleStuckStream();
        const hasRunBegun = serverStatus === "streaming" && previous?.[2] !== serverStatus;
        this.forgetOutdatedFailure(hasRunBegun && !this.isFailureAheadOfRow);
        if (!hasSettled) this.reconcileTail();
      },
      { fireImmediately: true, equals: compareShallow },
    );
  }

  reset() {
    this.hasEndedAsking = this.isFailureAheadOfRow = false;
    this.watchedAt = this.failedMessageId = null;
  }

  /** Answers whether a watch was opened. With `force` a settled tail is watched too. */
  @action reconcileTail({ force = false } = {}): boolean {
    const { history, operations, serverStatus, stream, streamIntent, threadId } = this.thread;
    const { session, state } = stream;
    if (!history.hydrated || streamIntent !== "running" || operations.requiredAction) return false;
    // A watch would take the refusal from the screen.
    if (session.preStreamError && serverStatus !== "streaming") return false;
    const isUnwatched =
      tailDecision(streamIntent, state.streamState, session.connection) !== "idle";
    if (isUnwatched && this.settleTerminalTranscriptTail()) return false;

    // A turn that has been started and not yet posted has no connection, and needs no watch.
    const isLineDown = session.connection !== "idle" && !session.isLiveTailActive;
    if (force && isLineDown && session.connection === "reconnecting") session.notifyOnline();
    else if (force && (isUnwatched || isLineDown)) session.forceWatch(threadId);
    else if (isUnwatched && this.isOpen()) session.forceWatch(threadId);
    else return false;
    return true;
  }

  /** Answers whether the live turn was ended. */
  @action settleStuckStream(): boolean {
    const { serverStatus, stream, streamIntent } = this.thread;
    const { connection, isResuming, isSending } = stream.session;
    if (serverStatus !== "idle" || stream.state.streamState === "idle" || isResuming) return false;
    if (this.isStaleBeforeContent())
      return this.tearDown("stopped", "clear-stale-pre-content-stream");
    if (streamIntent !== "stopped" || connection === "idle" || connection === "streaming")
      return false;
    if (this.hasSavedAnswer()) {
      return this.tearDown("completed", "clear-settled-stream-from-canonical-messages");
    }
    if (connection !== "connecting")
      return this.tearDown("errored", "clear-dead-stream-from-db-idle");
    // A watch that was opened for a row which has proved outdated.
    return !isSending && this.tearDown("completed", "clear-needless-watch");
  }

  private noteFailure() {
    this.isFailureAheadOfRow = true;
    this.failedMessageId = this.thread.stream.state.activeTurn?.userMessageId ?? null;
  }

  /** What was followed to its end is no message without a reply, though the saved one comes later. */
  private noteReply() {
    const { activeTurn, liveSegments } = this.thread.stream.state;
    const isOfNewest = activeTurn?.userMessageId === this.thread.view.messages.at(-1)?.id;
    if (isOfNewest && liveSegments.length > 0) this.watchedAt = this.standing();
  }

  /** A line that was given up, or a turn that failed, is past once the rows tell of a later run. */
  private forgetOutdatedFailure(hasRunBegun: boolean) {
    const { stream, view } = this.thread;
    if (stream.state.streamState !== "idle") return;
    const outcome = view.messages.at(-1)?.turn_outcome;
    if (hasRunBegun || (outcome && outcome !== "errored")) stream.session.forgetFailure();
  }

  /** True when the newest turn is over, so that there is none to watch. */
  private settleTerminalTranscriptTail(): boolean {
    const { runtime, serverStatus, stream, threadId, view } = this.thread;
    if (!lastPromptHasOutcome(view.messages)) return false;
    // Otherwise a turn runs whose message has yet to come.
    if (serverStatus === "idle") {
      runtime.debug.recordTransition("settle-terminal-transcript-tail", { threadId });
      stream.markDesiredStreamStoppedLocal();
      stream.session.serverSettledTail = true;
    }
    return true;
  }

  /** A settled tail is open again for a message without a reply, or a question answered elsewhere. */
  private isOpen(): boolean {
    const { serverStatus, stream, view } = this.thread;
    if (!stream.session.serverSettledTail) return true;
    const newest = view.messages.at(-1);
    const isUnanswered =
      newest &&
      isStarter(newest) &&
      newest.id !== this.failedMessageId &&
      (newest.send_status ?? "ready") === "ready";
    if (!isUnanswered && !(this.hasEndedAsking && serverStatus === "streaming")) return false;
    const now = this.standing();
    if (now === this.watchedAt) return false;
    this.watchedAt = now;
    return true;
  }

  private standing(): string {
    const { serverStatus, view } = this.thread;
    const lastReply = view.messages.findLast(isReply);
    return [
      view.messages.at(-1)?.id,
      serverStatus,
      lastReply?.id,
      lastReply?.segments.length,
    ].join();
  }

  private isStaleBeforeContent(): boolean {
    const { session, state } = this.thread.stream;
    const turn = state.activeTurn;
    if (!turn || session.connection !== "connecting" || session.hasFirstToken) return false;
    if (state.liveSegments.length > 0 || Date.now() - turn.startedAt < stalePreContentMs)
      return false;
    return !turn.userMessageId || this.thread.view.hasMessage(turn.userMessageId);
  }

  private hasSavedAnswer(): boolean {
    const { stream, threadRow, view } = this.thread;
    // The thread's row may be read before the reply that it tells of.
    if (stream.session.hasFirstToken && threadRow?.last_message_role === "assistant") return true;
    const { messages } = view;
    const starterId = stream.state.activeTurn?.userMessageId;
    const index = messages.findLastIndex((row) =>
      starterId ? row.id === starterId : isStarter(row),
    );
    const id = messages[index]?.id;
    if (!id) return false;
    // A message that is tried again may stand before others that were answered meanwhile.
    return messages
      .slice(index)
      .some((row) => isReply(row) && !row.isLocalHandoff && (replyTargetOf(row) ?? id) === id);
  }

  /** What has streamed stays on the screen, until the saved reply takes its place. */
  private tearDown(reason: StreamEndReason, transition: string): true {
    const { runtime, stream, threadId } = this.thread;
    const { session } = stream;
    runtime.debug.recordTransition(transition, { threadId, phase: session.connection });
    session.abort();
    stream.end(reason);
    stream.markDesiredStreamStoppedLocal();
    session.serverSettledTail = true;
    return true;
  }
}
