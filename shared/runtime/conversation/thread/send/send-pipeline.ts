import { t } from "@lingui/core/macro";
import { action, reaction, when } from "mobx";
import { lateMessage, type SendStatus, unseenMessages } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import { type PreStreamError, preStreamErrorStorage } from "../connection/pre-stream-error.ts";
import type { AttachHandle, StreamSession } from "../connection/stream-session.ts";
import type { ThreadView } from "../view/thread-view.ts";
import { findShownEdit, type HiddenMessages, seenMessagesIn } from "./hidden-messages.ts";
import { type Attempt, MessageIntake, type TakenMessage } from "./message-intake.ts";
import { Outbox } from "./outbox.ts";
import { PatientPost } from "./patient-post.ts";
import {
  buildParams,
  editsUntil,
  hasFilesToUpload,
  localUserMessage,
  type PendingSend,
  type RerunParams,
  replacedIds,
  withFiles,
} from "./pending-send.ts";
import { Replacements } from "./replacements.ts";
import { returnToBox } from "./return-to-box.ts";
import { uploadMissingFiles } from "./send-files.ts";
import { isBusy, type SendingThread, type StopRequest } from "./sending-thread.ts";
import { SentRows } from "./sent-rows.ts";

/**
 * Brings to the service what `MessageIntake` has taken: stored, its files uploaded, posted. Each try
 * carries the same message id, for which the service starts one turn at most.
 */
export class SendPipeline {
  /** Messages for which a try is under way. */
  private readonly attempts = new Map<string, () => Promise<void>>();
  private readonly hidden: HiddenMessages;
  private readonly rows: SentRows;
  private readonly replacements: Replacements;
  private readonly patientPost: PatientPost;

  constructor(private readonly runtime: AppRuntime) {
    this.hidden = runtime.send.adoptIntake(MessageIntake).hidden;
    this.rows = new SentRows(runtime);
    this.replacements = new Replacements(runtime, this.rows);
    this.patientPost = new PatientPost(runtime);
  }

  /** Answers once the message is stored. When that fails, it throws, and the input has its content back. */
  async store({ attempt, keeping, refill, ...taken }: TakenMessage): Promise<void> {
    const { thread } = attempt;
    let { pending } = taken;
    try {
      pending = await this.replacements.withStoredIds(thread, pending);
      await this.rows.insert(pending);
    } catch (error) {
      // Where the input is gone, the outbox keeps the message for the next start.
      if (!refill || this.openThreadOf(pending) !== thread) {
        this.leaveToNextPage(pending.messageId);
        throw error;
      }
      this.takeBack(attempt, pending);
      refill();
      throw error;
    }
    const stored = { ...pending, isStored: true };
    this.runtime.send.setPending(stored);
    void this.alone(stored.messageId, async () => {
      if (stored.status) await keeping;
      await this.deliver(attempt, stored);
    });
  }

  retry(messageId: string, rerun?: RerunParams): Promise<void> {
    return this.alone(messageId, async () => {
      const { send, session } = this.runtime;
      const userId = session.user?.id;
      if (!userId) return;
      const known = send.hasPending(messageId) ? send.pendingSends.get(messageId) : undefined;
      const kept = known ?? new Outbox(this.runtime, userId).get(messageId);
      const failed = kept
        ? { ...kept, rerun: kept.isTurnRefused ? rerun : undefined }
        : await this.rows.rebuildPending(messageId, userId, rerun);
      const thread = failed && this.openThreadOf(failed);
      if (!failed || !thread) return;
      if (!kept && failed.config.lacksFiles) {
        this.runtime.toast.error(t`Retry on the device that has this message's files.`);
        return;
      }

      const files = failed.files.map(({ errorMessage: _, ...file }) =>
        file.status === "ready" ? file : { ...file, status: "pending" as const },
      );
      const status = hasFilesToUpload(files) ? "uploading" : "ready";
      const attempt = this.showAgain(thread, failed, status);
      const needsPost = failed.needsPost || status === "ready";
      const changes = { files, needsPost, isAskedAgain: true, isRestored: undefined };
      const pending = await this.mark({ ...failed, ...changes }, status);
      await this.deliver(attempt, pending);
    });
  }

  /** Takes up a message that an earlier page has left without an answer. */
  resume(pending: PendingSend): Promise<void> {
    return this.alone(pending.messageId, async () => {
      const complete = await this.upload(pending);
      if (complete) await this.postUnseen([], complete);
    });
  }

  /** In one step: with neither its error nor a turn, the thread would look for one that runs elsewhere. */
  @action private showAgain(
    thread: SendingThread,
    failed: PendingSend,
    status: SendStatus,
  ): Attempt {
    const { composer, stream } = thread;
    const { messageId, edit } = failed;
    if (stream.session.preStreamError?.userMessageId === messageId) composer.dismissError();
    const hasTurn = status === "ready" && !isBusy(thread, edit);
    const stops = [this.hidden.hide(thread, failed)];
    if (hasTurn) stops.push(stream.start(messageId));
    return { thread, hasTurn, stops };
  }

  @action private takeBack({ thread, hasTurn }: Attempt, pending: PendingSend) {
    if (hasTurn) thread.stream.end("completed", { discardActiveTurn: true });
    thread.view.unregisterPendingUserMessages([pending.messageId]);
    this.hidden.reveal(pending);
    // The kept files return to the input with the text.
    this.runtime.send.dropPending({ ...pending, files: [] });
  }

  private async alone(messageId: string, attempt: () => Promise<void>): Promise<void> {
    if (this.attempts.has(messageId)) return;
    this.attempts.set(messageId, attempt);
    const stopShowing = this.keepShown(messageId);
    try {
      await attempt();
    } catch (error) {
      console.warn(`[send] message ${messageId}:`, error);
      this.leaveToNextPage(messageId);
    } finally {
      stopShowing();
      if (this.attempts.get(messageId) === attempt) this.attempts.delete(messageId);
    }
  }

  /** Sync takes away the row of a message that it could not bring to the service. */
  private keepShown(messageId: string): Disposer {
    const pending = () => this.runtime.send.pendingSends.get(messageId);
    const viewWithout = () => {
      const sent = pending();
      const view = sent?.isStored ? this.openThreadOf(sent)?.view : undefined;
      return view?.hasMessage(messageId) ? undefined : view;
    };
    const show = (view: ThreadView | undefined) => {
      const sent = pending();
      if (view && sent) view.appendUserMessage(localUserMessage(sent));
    };
    return reaction(viewWithout, show, { fireImmediately: true });
  }

  /** Later messages no longer wait for it. */
  private leaveToNextPage(messageId: string) {
    const { send } = this.runtime;
    const pending = send.stillPending(messageId);
    if (pending) send.setPending({ ...pending, isRestored: true });
  }

  private async deliver(attempt: Attempt, stored: PendingSend): Promise<void> {
    const pending = await this.upload(stored);
    if (!pending) return;
    const thread = this.openThreadOf(pending);
    if (thread && attempt.hasTurn) return this.attachTurn({ ...attempt, thread }, pending);
    if (!thread || isBusy(thread, pending.edit)) return this.postUnseen(attempt.stops, pending);
    const stops = [...attempt.stops, thread.stream.start(pending.messageId)];
    return this.attachTurn({ ...attempt, thread, stops }, pending);
  }

  /** Null when the message is not to be sent any more, or not until a retry. */
  private async upload(stored: PendingSend): Promise<PendingSend | null> {
    const current = () => this.runtime.send.stillPending(stored.messageId) ?? null;
    if (stored.status !== "uploading") return current();
    await uploadMissingFiles(this.runtime, stored);
    const uploaded = current();
    if (uploaded && hasFilesToUpload(uploaded.files)) {
      await this.fail(uploaded);
      return null;
    }
    await this.patientPost.unlessReplaced(stored);
    await this.patientPost.earlierArrived(stored);
    // An edit may have replaced it, or its user have left.
    const free = current();
    if (free) await this.mark(free, "ready");
    return current();
  }

  private async attachTurn({ thread, stops }: Attempt, pending: PendingSend): Promise<void> {
    const { send } = this.runtime;
    const { stream, view } = thread;
    const { messageId, threadId, edit } = pending;
    await Promise.allSettled(stops);
    await this.patientPost.earlierArrived(pending);
    if (!send.pendingSends.has(messageId)) return;
    const isTurnOpen = () =>
      this.openThreadOf(pending) === thread && stream.state.activeTurn?.userMessageId === messageId;
    // Stop was pressed before the message had left.
    if (stream.wasStopped(messageId)) return this.endUnposted(pending);
    if (!isTurnOpen()) return this.postUnseen([], pending);

    const handle = stream.session.attach(threadId, { type: "send", params: buildParams(pending) });
    stream.setAbort(handle.abort);
    if (!(await isTaken(stream.session, handle, pending))) {
      if (stream.wasStopped(messageId)) return this.endUnposted(pending);
      const { preStreamError: error } = stream.session;
      if (error?.userMessageId === messageId) return this.endRefused(thread, pending, error);
      if (pending.needsPost && this.openThreadOf(pending) === thread) return this.fail(pending);
      return this.postUnseen([], pending);
    }
    if (!edit) return send.dropPending(pending);

    send.setPending({ ...pending, hasArrived: true });
    let isRefused = false;
    const ended = handle.promise.then((outcome) => {
      isRefused = outcome === "pre_stream_error";
    });
    if (!(await this.replacements.turnStarts(view, messageId, ended))) {
      return isRefused ? this.fail(pending) : this.leaveToService(pending);
    }
    send.dropPending(pending);
    this.hidden.forget(pending);
    await this.replacements.delete(pending, edit);
  }

  private async endRefused(thread: SendingThread, pending: PendingSend, error: PreStreamError) {
    const isUnknown = error.code === "not_found" && pending.rerun !== undefined;
    if (!isUnknown) return this.fail({ ...pending, isTurnRefused: true }, error);
    // Sync has not brought the message yet that the rerun names.
    thread.composer.dismissError();
    await this.postUnseen([], pending);
  }

  private async postUnseen(stops: StopRequest[], pending: PendingSend): Promise<void> {
    await Promise.allSettled(stops);
    const result = await this.patientPost.post(pending);
    if (!result) return;
    if (!result.ok) return this.fail(pending, result.rejected ? result.error : undefined);
    const { edit } = pending;
    this.leaveToService(pending);
    if (!edit) return;
    // The service has replaced only those that it had.
    this.openThreadOf(pending)?.view.removeByIds(replacedIds(edit));
    await this.rows.deleteReplaced(pending, edit);
  }

  private async endUnposted(pending: PendingSend): Promise<void> {
    if (pending.needsPost) await this.fail(pending);
    else this.leaveToService(pending);
  }

  /** Sync has the message. Should the service take it as an edit, it deletes the old ones itself. */
  private leaveToService(pending: PendingSend) {
    this.hidden.reveal(pending);
    if (pending.edit) this.replacements.dropSends(pending.edit);
    this.runtime.send.dropPending(pending);
  }

  private async fail(pending: PendingSend, error?: PreStreamError): Promise<void> {
    this.hidden.reveal(pending);
    // An edit may have replaced it, or a log-out emptied the outbox.
    if (!this.runtime.send.stillPending(pending.messageId)) return;
    this.openThreadOf(pending)?.stream.reopenQuestion();
    // "Retry" may be pressed while the row is being marked.
    this.attempts.delete(pending.messageId);
    if (error?.code !== "not_found") {
      const failed = await this.mark(pending, "failed");
      if (error?.code === unseenMessages || error?.code === lateMessage) this.dropBanner(failed);
      if (error?.code === unseenMessages) void this.askAgain(failed);
      if (pending.edit && error) this.noteForNextOpening(failed, error);
      return;
    }
    this.leaveToNextPage(pending.messageId);
    await returnToBox(this.runtime, pending);
  }

  /** Its thread has gone on since, and may be in the middle of another reply. */
  private dropBanner(refused: PendingSend) {
    const thread = this.openThreadOf(refused);
    thread?.composer.dismissError();
    thread?.stream.session.forgetFailure();
  }

  /** The mark of an edit stands where its message does, which may be far from what its author will look at. */
  private noteForNextOpening({ messageId, threadId }: PendingSend, error: PreStreamError) {
    const storage = preStreamErrorStorage(this.runtime.storage);
    storage.storePreStreamError(threadId, { ...error, userMessageId: messageId });
  }

  /**
   * Others have written after the message that this one edits. The user decides once he can see that; without an
   * answer, the edit keeps its "Retry".
   */
  private async askAgain(refused: PendingSend): Promise<void> {
    const { send } = this.runtime;
    const { messageId, config, edit } = refused;
    const thread = this.openThreadOf(refused);
    if (!thread) return;
    const seen = () => seenMessagesIn(thread, send.pendingSends.values());
    const isOver = () =>
      send.pendingSends.get(messageId) !== refused || this.openThreadOf(refused) !== thread;
    // One question at a time, and none about a message that another edit is replacing.
    const canAsk = () =>
      seen().order > (config.seenMessages?.order ?? 0) &&
      !thread.composer.pendingEditChoice &&
      thread.view.hasMessage(messageId);
    while (!isOver() && !canAsk()) await when(() => isOver() || canAsk());
    if (isOver()) return;
    const [first] = edit ? editsUntil(edit) : [];
    thread.composer.askAgain(first?.cut.id ?? messageId, () => {
      if (isOver()) return;
      const shown = first && findShownEdit(thread.view, first.cut.id);
      const cleanupIds = shown?.cleanupIds.filter((id) => id !== messageId) ?? [];
      send.setPending({
        ...refused,
        config: { ...config, seenMessages: seen() },
        edit: shown ? { ...shown, cleanupIds } : edit,
      });
      void this.retry(messageId);
    });
  }

  /** A row that cannot be written does not keep the message from being posted. */
  private async mark(previous: PendingSend, status: SendStatus): Promise<PendingSend> {
    const pending = { ...previous, config: withFiles(previous.config, previous.files), status };
    this.runtime.send.setPending(pending);
    const view = this.openThreadOf(pending)?.view;
    if (view) showStatus(view, pending);
    await this.rows.updateStatus(pending).catch((error) => {
      console.warn(`[send] message ${pending.messageId} is not marked as ${status}:`, error);
    });
    return pending;
  }

  private openThreadOf({ threadId, userId }: PendingSend): SendingThread | null {
    const { send, session } = this.runtime;
    return session.user?.id === userId ? send.getThread(threadId) : null;
  }
}

/**
 * Waits until the service has taken the message; false when the request has ended before that. One that
 * sync alone does not bring needs its first word too, since a line may answer by itself.
 */
async function isTaken(
  session: StreamSession,
  { promise }: AttachHandle,
  { needsPost }: PendingSend,
): Promise<boolean> {
  const hasTaken = () => (needsPost ? session.hasFirstToken : session.isAccepted);
  const taken = when(hasTaken);
  await Promise.race([taken, promise]);
  taken.cancel();
  return hasTaken();
}

/** Also on a row that sync has brought back, which would say "uploading" until it is read again. */
function showStatus(view: ThreadView, pending: PendingSend) {
  const local = localUserMessage(pending);
  const { id, config, files, send_status } = local;
  const saved = view.canonicalRows.findLast((row) => row.id === id);
  if (saved) view.setCanonicalRows([{ ...saved, config, files, send_status }]);
  else view.appendUserMessage(local);
}
