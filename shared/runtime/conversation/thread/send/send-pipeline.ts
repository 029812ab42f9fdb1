import { t } from "@lingui/core/macro";
import { action, reaction, when } from "mobx";
import type { SendStatus, ThreadMode } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { Disposer } from "../../../ground/stores/disposers.ts";
import type { ComposerInput } from "../../composer/composer-input.ts";
import type { PreStreamError } from "../connection/pre-stream-error.ts";
import type { AttachHandle, StreamSession } from "../connection/stream-session.ts";
import { normalizeThreadMode } from "../thread-mode.ts";
import type { ThreadView } from "../view/thread-view.ts";
import { buildChatConfig, lastUserMessageConfig } from "./chat-config.ts";
import { Outbox } from "./outbox.ts";
import { PatientPost } from "./patient-post.ts";
import {
  buildParams,
  chatFilesOf,
  hasFilesToUpload,
  localUserMessage,
  type PendingEdit,
  type PendingSend,
  type RerunParams,
  withFiles,
} from "./pending-send.ts";
import { Replacements } from "./replacements.ts";
import { returnToBox } from "./return-to-box.ts";
import { keepUnsentFiles, prepareFile, uploadMissingFiles } from "./send-files.ts";
import type { SendingThread, StopRequest } from "./sending-thread.ts";
import { SentRows } from "./sent-rows.ts";

/** The same text again within this time is a press that has bounced, unless the user has typed it anew. */
export const SEND_DUPLICATE_WINDOW_MS = 2_000;

/** One try to get a message to the service. */
interface Attempt {
  /** Where it was begun; its tab may have been closed since. */
  thread: SendingThread;
  /** The live turn has been started for it. */
  hasTurn: boolean;
  stops: StopRequest[];
}

/**
 * Takes a message from an input to the service: shown, stored, its files uploaded, posted. Each try
 * carries the same message id, for which the service starts one turn at most.
 */
export class SendPipeline {
  private lastSend: Pick<PendingSend, "threadId" | "text" | "createdAt"> | null = null;
  /** Messages for which a try is under way. */
  private readonly attempts = new Map<string, () => Promise<void>>();
  private readonly rows: SentRows;
  private readonly replacements: Replacements;
  private readonly patientPost: PatientPost;

  constructor(private readonly runtime: AppRuntime) {
    this.rows = new SentRows(runtime);
    this.replacements = new Replacements(runtime, this.rows);
    this.patientPost = new PatientPost(runtime);
  }

  /** The message shows at once, unless a picture is being prepared or it edits one that is not loaded. */
  async submit(threadId: string, spaceId: string, source?: ComposerInput): Promise<boolean> {
    const { files, send, session } = this.runtime;
    const thread = send.getThread(threadId);
    const userId = session.user?.id;
    const input = source ?? thread?.composer.input;
    if (!thread || !userId || !input?.hasContent) return false;
    if (input.isPreparingFiles) await when(() => !input.isPreparingFiles);
    const { composer, view } = thread;
    const { editTargetMessageId } = input;
    const editedId = editTargetMessageId ?? (input === composer.input && composer.editingMessageId);
    const edit = editedId
      ? (this.replacements.findShown(view, editedId) ??
        (await this.replacements.findStored(view, editedId)))
      : undefined;
    if (!input.hasContent || thread.threadId !== threadId) return false;

    let pending = this.collect(thread, input, { spaceId, userId, edit });
    if (!edit && this.isBounce(pending, input)) return false;
    const { submitText, pendingFiles } = input;
    const attempt = this.show(thread, input, pending);
    const keeping = keepUnsentFiles(files, pending);
    try {
      pending = await this.replacements.withStoredIds(thread, pending);
      await this.rows.insert(pending);
    } catch (error) {
      // Where the input is gone, the outbox keeps the message for the next start.
      if (this.openThreadOf(pending) !== thread) {
        this.leaveToNextPage(pending.messageId);
        throw error;
      }
      this.takeBack(attempt, pending);
      input.restore(submitText, pendingFiles, editTargetMessageId);
      if (editedId) composer.setEditingMessageId(editedId);
      throw error;
    }
    const stored = { ...pending, isStored: true };
    send.setPending(stored);
    void this.alone(stored.messageId, async () => {
      if (stored.status) await keeping;
      await this.deliver(attempt, stored);
    });
    return true;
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
      const isRestored = undefined;
      const pending = await this.mark({ ...failed, files, needsPost, isRestored }, status);
      await this.deliver(attempt, pending);
    });
  }

  /** Takes up a message that an earlier page has left without an answer. */
  resume(pending: PendingSend): Promise<void> {
    return this.alone(pending.messageId, async () => {
      const { edit } = pending;
      if (!(await this.postUnseen([], pending)) || !edit) return;
      // The service has replaced only those that it had.
      this.openThreadOf(pending)?.view.removeByIds(edit.cleanupIds);
      await this.rows.deleteReplaced(pending, edit);
    });
  }

  private collect(
    thread: SendingThread,
    input: ComposerInput,
    { spaceId, userId, edit }: { spaceId: string; userId: string; edit?: PendingEdit },
  ): PendingSend {
    const { agentContext, modelPreferences, send } = this.runtime;
    const { threadId } = thread;
    const { modelId } = input;
    const text = input.submitText.trim();
    const mode = resolveSubmitMode(thread, input);
    const effort = modelPreferences.effortFor(modelId);
    const costTier = modelPreferences.costTierFor(modelId);
    const files = input.pendingFiles.map((file) => prepareFile(this.runtime.files, file, spaceId));
    const linkedFiles = chatFilesOf(files);
    return {
      messageId: crypto.randomUUID(),
      threadId,
      spaceId,
      userId,
      text,
      modelId,
      mode,
      visibility: send.getThreadTab(threadId)?.visibility === "incognito" ? "incognito" : undefined,
      config: withFiles(buildChatConfig(text, modelId, mode, effort, costTier, []), files),
      agentContextSnapshot: agentContext.captureForCurrentWindow({ linkedFiles }),
      files,
      createdAt: Date.now(),
      edit,
      needsPost: edit?.turnOrder === null,
      status: hasFilesToUpload(files) ? "uploading" : null,
      isStored: false,
    };
  }

  private isBounce(
    { threadId, text, createdAt }: PendingSend,
    { isTyped }: ComposerInput,
  ): boolean {
    const last = this.lastSend;
    const isSame = !isTyped && last?.threadId === threadId && last.text === text;
    if (isSame && createdAt - last.createdAt < SEND_DUPLICATE_WINDOW_MS) return true;
    if (text) this.lastSend = { threadId, text, createdAt };
    return false;
  }

  @action private show(thread: SendingThread, input: ComposerInput, pending: PendingSend): Attempt {
    const { composer, display, operations, stream, view } = thread;
    const hasTurn = !pending.status && (Boolean(pending.edit) || !isBusy(thread));
    this.runtime.send.setPending(pending);
    this.runtime.userPreferences.setDefaultMode(pending.mode);
    thread.markSubmitStarted();
    if (pending.edit) composer.setEditingMessageId(null);
    const stops = [this.replacements.hide(thread, pending)];
    if (operations.requiredAction) operations.supersedeRequiredActionForNewTurn();
    if (hasTurn) stops.push(stream.start(pending.messageId));
    view.appendUserMessage(localUserMessage(pending));
    display.scroll.requestPinToLatest();
    input.reset();
    return { thread, hasTurn, stops };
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
    const stops = [this.replacements.hide(thread, failed)];
    const hasTurn = status === "ready" && (Boolean(edit) || !isBusy(thread));
    if (hasTurn) stops.push(stream.start(messageId));
    return { thread, hasTurn, stops };
  }

  @action private takeBack({ thread, hasTurn }: Attempt, pending: PendingSend) {
    if (hasTurn) thread.stream.end("completed", { discardActiveTurn: true });
    thread.view.unregisterPendingUserMessages([pending.messageId]);
    this.replacements.reveal(pending);
    // The kept files return to the input with the text.
    this.runtime.send.dropPending({ ...pending, files: [] });
    this.lastSend = null;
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
    const pending = send.pendingSends.get(messageId);
    if (pending) send.setPending({ ...pending, isRestored: true });
  }

  private async deliver(attempt: Attempt, stored: PendingSend): Promise<void> {
    const { send } = this.runtime;
    let pending = stored;
    if (hasFilesToUpload(pending.files)) {
      await uploadMissingFiles(this.runtime, pending);
      const uploaded = send.pendingSends.get(pending.messageId);
      if (!uploaded) return;
      if (hasFilesToUpload(uploaded.files)) return this.fail(uploaded);
      pending = await this.mark(uploaded, "ready");
    }
    // An edit has replaced it, or its user has left.
    if (!send.pendingSends.has(pending.messageId)) return;

    const thread = this.openThreadOf(pending);
    if (thread && attempt.hasTurn) return this.attachTurn({ ...attempt, thread }, pending);
    if (!thread || (isBusy(thread) && !pending.edit)) {
      await this.postUnseen(attempt.stops, pending);
      return;
    }
    const stops = [...attempt.stops, thread.stream.start(pending.messageId)];
    return this.attachTurn({ ...attempt, thread, stops }, pending);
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
    if (!isTurnOpen()) return void (await this.postUnseen([], pending));

    const handle = stream.session.attach(threadId, { type: "send", params: buildParams(pending) });
    stream.setAbort(handle.abort);
    if (!(await isTaken(stream.session, handle, pending))) {
      if (stream.wasStopped(messageId)) return this.endUnposted(pending);
      const { preStreamError: error } = stream.session;
      if (error?.userMessageId === messageId) return this.endRefused(thread, pending, error);
      if (pending.needsPost && this.openThreadOf(pending) === thread) return this.fail(pending);
      return void (await this.postUnseen([], pending));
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
    await this.replacements.delete(pending, edit);
  }

  private async endRefused(thread: SendingThread, pending: PendingSend, error: PreStreamError) {
    const isUnknown = error.code === "not_found" && pending.rerun !== undefined;
    if (!isUnknown) return this.fail({ ...pending, isTurnRefused: true }, error);
    // Sync has not brought the message yet that the rerun names.
    thread.composer.dismissError();
    await this.postUnseen([], pending);
  }

  /** Answers whether the service has taken it. */
  private async postUnseen(stops: StopRequest[], pending: PendingSend): Promise<boolean> {
    await Promise.allSettled(stops);
    const result = await this.patientPost.post(pending);
    if (result?.ok) this.leaveToService(pending);
    else if (result) await this.fail(pending, result.rejected ? result.error : undefined);
    return result?.ok ?? false;
  }

  private async endUnposted(pending: PendingSend): Promise<void> {
    if (pending.needsPost) await this.fail(pending);
    else this.leaveToService(pending);
  }

  /** Sync has the message. Should the service take it as an edit, it deletes the old ones itself. */
  private leaveToService(pending: PendingSend) {
    this.replacements.reveal(pending);
    if (pending.edit) this.replacements.dropSends(pending.edit);
    this.runtime.send.dropPending(pending);
  }

  private async fail(pending: PendingSend, error?: PreStreamError): Promise<void> {
    this.replacements.reveal(pending);
    // An edit may have replaced it, or a log-out emptied the outbox.
    if (!this.runtime.send.pendingSends.has(pending.messageId)) return;
    // "Retry" may be pressed while the row is being marked.
    this.attempts.delete(pending.messageId);
    if (error?.code !== "not_found") return void (await this.mark(pending, "failed"));
    this.leaveToNextPage(pending.messageId);
    await returnToBox(this.runtime, pending);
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

/** An agent that waits for the user's decision is not busy: a new message takes the decision's place. */
function isBusy({ display, operations, serverStatus }: SendingThread): boolean {
  const isAsking = Boolean(operations.requiredAction) || serverStatus === "awaiting_action";
  return display.turnStatus.isGenerating && !isAsking;
}

export function resolveSubmitMode(thread: SendingThread, input: ComposerInput): ThreadMode {
  const stored = () => thread.threadRow?.mode ?? lastUserMessageConfig(thread.view.messages)?.mode;
  return input.submitMode ?? normalizeThreadMode(stored() ?? input.mode);
}
