/*
 * Keeps one thread's turn connected, from the first request to its end. An attachment resets the
 * state and opens a line; the events go to the host, while the callbacks of the reader and the end
 * of the request lead to a retry, a hand-off, a completion or a failure. The cursor is shared by
 * successive lines, so a new one goes on where the last stopped. Dropping a line also voids
 * whatever was waiting for it, and finishing settles the promise that the caller holds.
 */
import { t } from "@lingui/core/macro";
import { action, observable, observableRef, reaction } from "mobx";
import { selectThreadById } from "../../../../sync/queries/threads.ts";
import type { TurnFailure } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { StreamMirror } from "../mirror/stream-mirror.ts";
import { isAuthFailureText, isWatchHandoffText } from "../protocol/failure-texts.ts";
import { StreamCursor } from "../protocol/stream-cursor.ts";
import {
  type AttachMode,
  type PostUnseenResult,
  postUnseenMessage,
  requestEvents,
  type StreamParams,
} from "./chat-requests.ts";
import { EventReader } from "./event-reader.ts";
import { describeEnd, nextStep, retryDelayMs, STREAM_MAX_ATTEMPTS } from "./next-step.ts";
import { type PreStreamError, preStreamErrorStorage } from "./pre-stream-error.ts";
import type { StreamHost } from "./stream-host.ts";
import { type RequestEnd, STREAM_CONNECT_TIMEOUT_MS, StreamRequest } from "./stream-request.ts";

/**
 * "reconnecting" covers both a pause before a retry and a wait for the network; only the first has
 * a timer.
 */
export type ConnectionPhase = "idle" | "connecting" | "streaming" | "reconnecting" | "failed";
/**
 * "done" also stands for an aborted, replaced or failed attachment; "pre_stream_error" comes from
 * a refusal alone.
 */
export type AttachResult = "done" | "pre_stream_error";

export interface AttachHandle {
  promise: Promise<AttachResult>;
  abort(): void;
}

export interface GenerationError {
  message: string;
  code?: string;
}

const watchMode: AttachMode = { type: "watch" };

/**
 * The line to one thread's live turn. A send or a resume is repeated until its reply has begun;
 * after that, whatever breaks is mended by a watch from the cursor.
 */
export class StreamSession {
  @observable accessor connection: ConnectionPhase = "idle";
  /**
   * Counts the retries in a row. Progress, a return of the network and a new attachment set it
   * back to 0.
   */
  @observable accessor reconnectAttempt = 0;
  /**
   * Can be set while retries still go on, so it doesn't by itself mean that the session has
   * failed.
   */
  @observable accessor failReason: string | null = null;
  @observableRef accessor preStreamError: PreStreamError | null = null;
  @observableRef accessor generationError: GenerationError | null = null;
  /** The service has taken the request of this attachment. */
  @observable accessor isAccepted = false;
  /** Why the service can't take the message yet, in its words. */
  @observable accessor sendObstacle: string | null = null;
  /** The service has said something since the attachment. */
  @observable accessor hasFirstToken = false;
  /**
   * Set only while a retry is pending. Observable, because isLiveTailActive depends on it.
   */
  @observableRef private accessor retryTimer: ReturnType<typeof setTimeout> | null = null;
  /**
   * Replaces the usual limit of 30 s when it is set.
   */
  connectTimeoutMs: number | undefined;
  /** The thread's tail needs no watch. */
  serverSettledTail = false;
  /** The service has said that the turn of this attachment failed. */
  hasTurnFailed = false;
  readonly cursor = new StreamCursor();
  readonly storage: ReturnType<typeof preStreamErrorStorage>;

  private threadId = "";
  private mode: AttachMode = watchMode;
  /** Rises whenever the line is dropped, so that what was waiting for it ends quietly. */
  private generation = 0;
  /**
   * Reader and request are dropped together, and there is at most one pair.
   */
  private line: { request: StreamRequest; reader: EventReader } | null = null;
  /**
   * Cleared once it is called, so an attachment is settled a single time.
   */
  private settleHandle: ((result: AttachResult) => void) | null = null;
  /** The message has to wait: when this response ends, the running turn is watched. */
  private isHandoffDue = false;
  /** Nothing new has come since the last hand-off, or since the last gap. */
  private awaitsProgressAfter: "handoff" | "gap" | null = null;
  private readonly disposers = new Disposers();

  constructor(
    private readonly host: StreamHost,
    private readonly runtime: AppRuntime,
  ) {
    this.storage = preStreamErrorStorage(runtime.storage);
    this.disposers.add(
      runtime.addNetworkListener?.(
        () => this.notifyOffline(),
        () => this.notifyOnline(),
      ) ?? null,
      // The service answers again, so the rest of the pause would be lost time.
      reaction(
        () => runtime.syncStatus.connected,
        (isConnected) => isConnected && this.notifyOnline(),
      ),
    );
  }

  get isLiveTailActive(): boolean {
    if (this.connection === "reconnecting") return this.retryTimer !== null;
    return this.connection === "streaming" || this.connection === "connecting";
  }

  /** Whether the events are those of a message that was sent from here. */
  get isSending(): boolean {
    return this.mode.type === "send";
  }

  /** A turn is to go on, and the service has yet to answer. What its rows say of the turn is past. */
  get isResuming(): boolean {
    return this.connection === "connecting" && this.nextMode.type === "resume";
  }

  @action attach(threadId: string, mode: AttachMode): AttachHandle {
    // Something is attached already, has failed, or has ended with its segments still held, so a
    // watch changes nothing. The handle's abort still ends whatever the session is doing then.
    if (mode.type === "watch" && (this.connection !== "idle" || this.host.holdsEndedTurn())) {
      return { promise: Promise.resolve("done"), abort: () => this.abort() };
    }
    if (mode.type !== "watch") {
      this.generationError = null;
      this.serverSettledTail = false;
      // A cursor left from an earlier turn would let a send that got no more than a greeting go on
      // as a watch instead of being posted again.
      this.cursor.reset();
      this.storage.clearPreStreamError(threadId);
    }
    return this.begin(threadId, mode);
  }

  /**
   * Skips the checks of attach and replaces the current attachment, whose promise then settles as
   * "done".
   */
  @action forceWatch(threadId: string): AttachHandle {
    this.serverSettledTail = false;
    return this.begin(threadId, watchMode);
  }

  async postUnseen(threadId: string, params: StreamParams): Promise<PostUnseenResult> {
    const result = await postUnseenMessage(this.runtime, threadId, params);
    if (!result.ok && result.rejected) this.notePreStreamError(threadId, result.error);
    return result;
  }

  @action abort() {
    // Unlike a completion or a failure, an abort doesn't tell the host that streaming has ended.
    this.finish("idle", "done");
  }

  dispose() {
    this.disposers.dispose();
    this.abort();
  }

  /** The thread has gone on since: what went wrong no longer shows, nor keeps a watch away. */
  @action forgetFailure() {
    this.generationError = this.failReason = null;
    if (this.connection === "failed") this.setPhase("idle");
  }

  @action notifyOffline() {
    if (this.connection !== "streaming" && this.connection !== "connecting") return;
    // Asks for the next mode, not the first one: a resume that has already brought text goes on as
    // a watch and can wait for the network.
    if (this.nextMode.type === "resume") return this.giveUp(t`Resume connection failed`, "offline");
    this.dropLine();
    // No timer is set, so it takes notifyOnline or a new attachment to open a line again.
    this.setPhase("reconnecting");
  }

  @action notifyOnline() {
    // A send without any text yet stays "connecting" through its pauses, so the timer has to be
    // looked at too. A line that is open and connecting is left alone.
    if (this.connection !== "reconnecting" && this.retryTimer === null) return;
    this.reconnectAttempt = 0;
    this.open();
  }

  async hasPersistedCursor(threadId: string): Promise<boolean> {
    return (await new StreamMirror(this.runtime.db).loadCursor(threadId)) !== null;
  }

  clearPersistedCursor(threadId: string): Promise<void> {
    return new StreamMirror(this.runtime.db).clearCursor(threadId);
  }

  /** Without a cursor a watch finds only a turn that is still open; a repeated post finds its own. */
  private get nextMode(): AttachMode {
    // A send that got only a greeting has text but no cursor, and is posted again. Once an event
    // has moved the cursor it goes on as a watch. A resume turns into a watch with its first text,
    // cursor or not.
    if (this.isSending && this.cursor.latestMessageId === null) return this.mode;
    return this.hasFirstToken ? watchMode : this.mode;
  }

  private begin(threadId: string, mode: AttachMode): AttachHandle {
    if (this.preStreamError) this.storage.clearPreStreamError(threadId);
    this.dropLine();
    // The caller of a replaced attachment isn't left waiting.
    this.settleHandle?.("done");
    this.threadId = threadId;
    this.mode = mode;
    this.reconnectAttempt = 0;
    this.isAccepted = this.hasFirstToken = this.hasTurnFailed = false;
    this.failReason = this.preStreamError = this.awaitsProgressAfter = null;
    this.sendObstacle = null;
    if (mode.type === "watch") this.record("watch-called");
    if (mode.type === "resume") {
      this.record("resume-thread-called", { decisionCount: mode.decisions?.length ?? 0 });
    }
    if (mode.type !== "send") this.host.resumeStreaming();
    this.setPhase("connecting");
    // The executor runs at once, so the handle is in place before the opening below can lead to an
    // end.
    const promise = new Promise<AttachResult>((settle) => {
      this.settleHandle = settle;
    });
    // Without a cursor, a watch first looks for a local copy, which may spare it from asking for
    // the whole reply.
    if (mode.type === "watch" && this.cursor.latestMessageId === null) this.restoreAndOpen();
    else this.open();
    return { promise, abort: () => this.abort() };
  }

  private restoreAndOpen() {
    this.whileCurrent(new StreamMirror(this.runtime.db).loadLocalCopy(this.threadId), (copy) => {
      // The cursor is taken over only after the host has accepted the copy: a cursor ahead of the
      // text that the host holds would leave a hole. The line is opened in either case.
      if (copy && this.host.restoreLocalCopy(copy) && copy.cursor) {
        this.cursor.restore(copy.cursor);
        this.record("stream-cursor-loaded", { hasOrders: true });
      }
      this.open();
    });
  }

  private open() {
    // Also clears a pending retry, so that a line opened early isn't followed by a second one.
    this.dropLine();
    const mode = this.nextMode;
    if (mode.type !== "watch" && !this.runtime.auth.getAuthToken()) return this.waitForToken();
    if (mode.type === "watch") this.record("watch-attach", { cursor: this.cursor.watchQuery });

    // A new reader for each line, because the parser of the old one may hold half an event. The
    // mode is that of this line, even if the session's changes later.
    const reader = new EventReader(this.host, this.cursor, {
      record: (name, info) => this.record(name, info),
      onProgress: () => this.onProgress(),
      onGap: () => this.healGap(),
      onTurnFailure: (failure) => this.onTurnFailure(failure),
      onErrorText: (text) => this.onErrorText(text, mode),
      onDone: () => this.onDone(),
    });
    const ask = async (signal: AbortSignal) => {
      const response = await requestEvents(this.runtime, this.threadId, mode, this.cursor, signal);
      // An answer that arrives after the line was dropped says nothing about the current one.
      if (response.ok && !signal.aborted) this.noteAccepted();
      return response;
    };
    const request = new StreamRequest(
      ask,
      action((text) => {
        // Both are set before the text is read. Its events may ask for a retry, which looks at
        // hasFirstToken, or may end the turn, whose phase would be overwritten by a later
        // "streaming".
        this.hasFirstToken = true;
        this.setPhase("streaming");
        reader.feed(text);
      }),
    );
    this.line = { request, reader };
    this.whileCurrent(request.run(this.connectTimeoutMs ?? STREAM_CONNECT_TIMEOUT_MS), (end) => {
      // The last event may come out only here and end the turn or open another line. Then this
      // reader is no longer the current one, and the end of its request must not be handled as
      // well.
      if (end.kind === "closed") reader.finish();
      if (this.line?.reader === reader) this.onRequestEnd(mode, end);
    });
  }

  @action private noteAccepted() {
    this.isAccepted = true;
    this.sendObstacle = null;
  }

  private onProgress() {
    // Something new has arrived, so the next gap is again mended at once and the next pause is 1
    // s.
    this.awaitsProgressAfter = null;
    this.reconnectAttempt = 0;
    // The turn has gone on, by the hand of another device.
    if (!this.hasTurnFailed) this.generationError = null;
  }

  /** A service that leaves the same hole again is not asked without pause. */
  private healGap() {
    this.record("stream-delta-gap-heal");
    // With the cursor at 0, an event 2 opens a new line at once. If that line brings 2 again
    // without 1, the next follow after 1 s, then 2 s, until there is progress.
    if (this.awaitsProgressAfter === "gap") return this.retry();
    this.awaitsProgressAfter = "gap";
    this.setPhase("reconnecting");
    this.open();
  }

  /**
   * Only notes the failure. The turn ends with its "done", or when the line breaks and
   * onRequestEnd sees that there is nothing to retry.
   */
  private onTurnFailure({ text, code }: TurnFailure) {
    const message = text || t`Stream error`;
    this.hasTurnFailed = true;
    this.failReason = message.trim();
    this.generationError = { message, code };
  }

  private onErrorText(text: string, mode: AttachMode) {
    this.record("sse-error-event", { data: text.slice(0, 100) });
    // A failed authentication ends the session, and a hand-off text marks the line to be replaced;
    // any other text is a failure of the turn.
    if (isAuthFailureText(text)) return this.fail(text);
    if (!isWatchHandoffText(text)) return this.onTurnFailure({ text });
    this.failReason = text;
    // A watch has nothing to hand off to, so its end is handled as usual.
    this.isHandoffDue = mode.type !== "watch";
  }

  private onDone() {
    // This "done" belongs to the response that put the message off, not to the turn that is
    // running.
    if (this.isHandoffDue) return;
    // The first watch after a hand-off may say "done" without anything new; that is disbelieved
    // once. The mark is then cleared, so a second such "done" completes the turn.
    if (this.awaitsProgressAfter !== "handoff") return this.complete();
    this.awaitsProgressAfter = null;
    this.record("watch-empty-terminal-ignored");
    this.retry();
  }

  private onRequestEnd(mode: AttachMode, end: RequestEnd) {
    // Looked at first, because the end of this response is expected and is no fault of the line.
    if (this.isHandoffDue) return this.handOff();
    this.record(...describeEnd(mode.type, end));
    const step = nextStep(mode.type, end, this.hasFirstToken);
    switch (step.kind) {
      case "retry":
        // Set only when a send was refused with a reason that can be shown; any other retry clears
        // it.
        this.sendObstacle =
          (mode.type === "send" && end.kind === "refused" && step.failure) || null;
        // A refusal replaces the reason, but a line that merely broke doesn't cover up what was
        // said before.
        if (end.kind === "refused" || !this.failReason) {
          this.failReason = step.failure ?? this.failReason;
        }
        // A turn known to have failed is closed as "errored" rather than asked for again.
        return this.hasTurnFailed ? this.complete() : this.retry();
      case "renew-token":
        return this.renewToken();
      case "refuse":
        return this.refuse(step.error);
      case "not-found":
        return this.checkNotFound(step.error);
      case "give-up":
        return this.giveUp(step.text, step.code);
      case "complete":
        return this.complete();
    }
  }

  /** The turn that runs is another message's; from here on this is a watch like any other. */
  private handOff() {
    // From now on isSending is false, and completing the turn doesn't mark the thread's stream as
    // stopped.
    this.mode = watchMode;
    this.awaitsProgressAfter = "handoff";
    this.setPhase("reconnecting");
    this.record("watch-existing-stream");
    this.open();
  }

  private retry(
    name = this.nextMode.type === "send" ? "post-retry" : "reconnect",
    giveUpText = t`Server error. Try sending again.`,
  ) {
    const { hasFirstToken } = this;
    const attempt = ++this.reconnectAttempt;
    // Attempts 1 to 5 wait 1, 2, 4, 8 and 16 s, and later ones 16 s. Without any text the 21st
    // gives up; after the first text there is no limit.
    if (!hasFirstToken && attempt > STREAM_MAX_ATTEMPTS) return this.giveUp(giveUpText);
    const delayMs = retryDelayMs(attempt);
    this.record(`${name}-scheduled`, { attempt, delayMs, hasFirstToken });
    // Before the first text the phase stays "connecting", since there was no stream to reconnect
    // to.
    if (hasFirstToken) this.setPhase("reconnecting");
    this.openAfter(delayMs, () => this.record(`${name}-firing`, { attempt }));
  }

  private renewToken() {
    const { auth } = this.runtime;
    // Cleared first, so that the next request doesn't carry the refused token again.
    auth.clearToken();
    this.whileCurrent(auth.initTokenResult(), (result) => {
      const text = t`Authentication failed`;
      // Only "unauthenticated" is final. Even a new token goes through a retry, so a service that
      // refuses one token after another is asked with pauses and, before any text, a limited
      // number of times.
      if (!result.ok && result.reason === "unauthenticated") this.giveUp(text);
      else this.retry("auth-retry", text);
    });
  }

  private waitForToken() {
    const { auth } = this.runtime;
    this.whileCurrent(auth.initTokenResult(), (result) => {
      // Looks at the token itself, not at the result: with one in hand the line opens at once, and
      // without one the wait counts as a failed attempt.
      if (auth.getAuthToken()) this.open();
      else if (result.ok || result.reason !== "unauthenticated") this.retry();
      else this.giveUp(t`Unable to authenticate. Please refresh the page.`);
    });
  }

  /** A message that was written offline reaches the service by sync, and may still be on its way. */
  private checkNotFound(error: PreStreamError) {
    const [sql, params] = selectThreadById(this.threadId);
    // A failed query counts as no row, and so as a refusal.
    const rows = this.runtime.db.getAll(sql ?? "", params).catch(() => []);
    this.whileCurrent(rows, ([thread]) => {
      if (!thread) return this.refuse(error);
      // The turn has ended before the watch came; its reply is in the rows.
      if (thread.desired_stream !== "running") return this.complete();
      this.record("watch-thread-pending-upload");
      this.retry();
    });
  }

  private complete() {
    this.settleTail();
    // Handlers of the settled promise run after the current code, so they find that the host has
    // been told of the end too.
    this.finish("idle", "done");
    this.host.endStreaming(this.hasTurnFailed ? "errored" : "completed");
  }

  private refuse(error: PreStreamError) {
    const { mode } = this;
    // Answers are given back only if the resume brought no text; after that the service has them.
    const decisions = mode.type === "resume" && !this.hasFirstToken ? mode.decisions : undefined;
    this.finish("idle", "pre_stream_error");
    this.host.endStreaming("errored");
    if (decisions?.length) {
      // Not stored: after a reload the question itself is there again.
      this.preStreamError = { ...error, decisions };
      this.host.takeBackDecisions(decisions);
      return;
    }
    // Not reached when answers were taken back, because that turn still waits for them and its
    // tail isn't settled.
    this.settleTail();
    const params = mode.type === "send" ? mode.params : {};
    // A rerun has no new message, so the error is tied to the one that was run again.
    const userMessageId = params.userMessageId ?? params.rerunMessageId;
    this.notePreStreamError(this.threadId, { ...error, userMessageId });
  }

  private giveUp(text: string, code?: string) {
    const mode = this.nextMode;
    // A resume with answers ends as a refusal, which hands them back; everything else ends as
    // "failed".
    if (mode.type === "resume" && mode.decisions?.length) this.refuse({ message: text, code });
    else this.fail(text);
  }

  private fail(text: string) {
    this.failReason = text;
    // The promise settles as "done" even so; the failure shows in the phase and in failReason.
    this.finish("failed", "done");
    this.host.endStreaming("errored");
  }

  @action private notePreStreamError(threadId: string, error: PreStreamError) {
    this.storage.storePreStreamError(threadId, error);
    this.preStreamError = error;
  }

  private settleTail() {
    this.serverSettledTail = true;
    // A watch leaves this mark alone, as it only follows a turn.
    if (this.mode.type !== "watch") this.host.markDesiredStreamStopped();
  }

  /** The next attachment may be to another turn, of which this cursor knows nothing. */
  private finish(phase: ConnectionPhase, result: AttachResult) {
    this.dropLine();
    this.cursor.reset();
    this.setPhase(phase);
    this.settleHandle?.(result);
    this.settleHandle = null;
  }

  private openAfter(delayMs: number, onDue?: () => void) {
    // Has to come before the timer is set, since it clears the one that is there.
    this.dropLine();
    const open = action(() => {
      onDue?.();
      this.open();
    });
    this.retryTimer = setTimeout(open, delayMs);
  }

  private dropLine() {
    // A cancelled request still ends its run; the new number keeps that end, and any pending token
    // or query, from being acted on.
    this.generation++;
    this.line?.reader.stop();
    this.line?.request.cancel();
    this.line = null;
    this.isHandoffDue = false;
    clearTimeout(this.retryTimer ?? undefined);
    this.retryTimer = null;
  }

  private whileCurrent<Result>(wait: Promise<Result>, proceed: (result: Result) => void) {
    // The number is read when the wait begins, so the line has to be dropped before this call, not
    // after it. What follows runs only if the promise is fulfilled, which is why a request's run
    // reports its errors as a result.
    const { generation } = this;
    void wait.then(
      action((result: Result) => {
        if (generation === this.generation) proceed(result);
      }),
    );
  }

  private setPhase(phase: ConnectionPhase) {
    const { connection: from, reconnectAttempt } = this;
    // An unchanged phase adds nothing to the timeline, so this can be called for each piece of
    // text.
    if (phase === from) return;
    this.connection = phase;
    this.record(`connection-${phase}`, { from, reconnectAttempt });
  }

  private record(name: string, info?: object) {
    this.runtime.debug.recordTransition(name, { threadId: this.threadId, ...info });
  }
}
