/*
 * Decides whether a text may be sent from a thread, starts the turn and keeps enough of a failed
 * attempt to try it again. The main input goes through submitComposer and a text from elsewhere
 * through sendMessage; both pass mayBegin and then the private send. An edit goes through
 * requestEditSubmit, which asks first if later work would be affected, and then submitEditAndSend.
 * These paths share the thread's preStreamError and the input's last failed content, which
 * retryLastMessage reads to choose what to run.
 */
import { t } from "@lingui/core/macro";
import { action, compareShallow, computed, observable, reaction } from "mobx";
import type { ChatConfig, ChatFileRef, ThreadMode } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import { plainTextOf, type ThreadMessage } from "../thread/records/messages.ts";
import { lastUserMessageConfig, modelIdOfConfig } from "../thread/send/chat-config.ts";
import { MessageIntake } from "../thread/send/message-intake.ts";
import { ThreadDrafts } from "../thread/tab/thread-drafts.ts";
import { normalizeThreadMode } from "../thread/thread-mode.ts";
import { AttachmentTracker } from "./attachment-tracker.ts";
import { type ComposerAttachment, ComposerInput } from "./composer-input.ts";
import type { ComposerThread, StartTurnOptions } from "./composer-thread.ts";
import { EditResend, type EditResendChoice } from "./edit-resend.ts";
import { MessageEdits } from "./message-edits.ts";

/** The message box of a thread. It decides whether what the user has written or edited may be sent, and tries it again. */
export class ThreadComposer {
  /** The main input. */
  readonly input = new ComposerInput();
  readonly attachments: AttachmentTracker;
  readonly edits: MessageEdits;
  /**
   * The callback looks up this.thread only when it is called, so this field can be built before
   * the constructor body runs. It must exist by then, because MessageEdits receives it.
   */
  readonly resend = new EditResend((messageId, options) =>
    this.thread.operations.revertMessage(messageId, options),
  );
  /**
   * Change it through setEditCutoffMessageId, which also tells the stream; a direct write would
   * leave the two apart.
   */
  @observable accessor editCutoffMessageId: string | null = null;
  /** Was refused and stands in no box, such as the start of a plan. */
  private refusedText: string | null = null;

  constructor(
    private readonly thread: ComposerThread,
    private readonly runtime: AppRuntime,
  ) {
    this.attachments = this.trackerOf(this.input);
    this.edits = new MessageEdits(thread, this.input, this.resend);
    this.input.loadModelId(runtime.modelPreferences.getDefaultModelId());
    runtime.send.adoptIntake(MessageIntake);
  }

  // ---- the main input

  @computed get sendBlocked(): boolean {
    const { channel, display } = this.thread;
    return channel.isChannel || display.contentLoad.contentLoadState === "loading";
  }

  /**
   * The expression builds a new array on each run, so compareShallow is what stops the sync from
   * running when no entry has changed. The model list is an entry of its own because a new list
   * can change the outcome while both ids stay the same.
   */
  setupModelSyncReaction(): Disposer {
    const { modelPreferences } = this.runtime;
    return reaction(
      () => [
        this.thread.threadRow?.model_id,
        modelPreferences.getDefaultModelId(),
        modelPreferences.models,
      ],
      () => this.syncInputConfigFromHierarchy(),
      { equals: compareShallow },
    );
  }

  /**
   * Unlike the model reaction this one fires at once, so it also gives the input its first sync,
   * model included. Only the row's mode is tracked; messages read inside the effect do not trigger
   * it.
   */
  setupModeSyncReaction(): Disposer {
    const mode = () => this.thread.threadRow?.mode;
    return reaction(mode, () => this.syncInputConfigFromHierarchy(), { fireImmediately: true });
  }

  setupEagerFileUploadReaction(): Disposer {
    this.attachments.start();
    return () => this.attachments.stop();
  }

  lastUserMessageConfig(): ChatConfig | null {
    return lastUserMessageConfig(this.thread.view.messages);
  }

  supportedModelId(id: string): string {
    const { modelPreferences } = this.runtime;
    return modelPreferences.isGone(id) ? modelPreferences.getDefaultModelId() : id;
  }

  /** The main input follows the last message, else the thread, until the user chooses. */
  @action syncInputConfigFromHierarchy() {
    const row = this.thread.threadRow;
    const config = this.lastUserMessageConfig();
    const mode = config?.mode ?? row?.mode;
    if (mode) this.input.loadMode(normalizeThreadMode(mode));
    const { modelPreferences } = this.runtime;
    const modelId = modelIdOfConfig(config) ?? row?.model_id;
    this.input.loadModelId(
      modelId ? this.supportedModelId(modelId) : modelPreferences.getDefaultModelId(),
    );
  }

  ensureInputModelSupported() {
    this.input.setModelId(this.supportedModelId(this.input.selectedModelId));
  }

  /** Sends the main input, or this text where that is empty. */
  async submitComposer(prefill = ""): Promise<boolean> {
    const { input, runtime, thread } = this;
    if (!this.mayBegin()) return false;
    const refused = input.submitText.trim() || prefill.trim();
    if (!runtime.session.isLoggedIn) return this.refuse("auth_required", refused);
    if (!thread.threadId) return false;
    if (!runtime.space.currentSpaceId) return this.refuse("no_space", refused);
    // The prefill never replaces typed text. With "a" in the box and "b" as prefill, "a" is sent;
    // with only spaces in the box, "b" is.
    if (prefill.trim() && !input.submitText.trim()) input.setText(prefill);
    if (!input.hasContent) return false;

    // Edits in which nothing was typed are dropped first, so that they do not count as the message
    // being replaced below.
    if (!this.edits.isAnyTyped) this.cancelAnyActiveMode();
    // While a message is edited, what the main input sends takes its place.
    const editedId = this.editingMessageId;
    // The options stay empty, so the text given here serves only as the failed content for a
    // retry. The edited id is read before this wait, since the user may open another edit
    // meanwhile.
    const isSent = await this.send(input.submitText.trim(), {});
    if (isSent && editedId) this.cancelEditMessage(editedId);
    return isSent;
  }

  /** Sends a text that the user has not typed; what the main input holds stays. */
  async sendMessage(text: string, options: { onAuthRequired?(): void } = {}): Promise<void> {
    const { session, space, utils } = this.runtime;
    if (!this.mayBegin() || !this.thread.threadId || !space.currentSpaceId) return;
    if (utils.isOnline() && session.isLoggedIn) {
      // Text and an empty file list are given explicitly, so the turn does not draw on the main
      // input.
      await this.send(text, { text, files: [] });
      return;
    }
    this.refuse(utils.isOnline() ? "auth_required" : "offline", text);
    // This has to follow refuse, which sets refusedText to null. In the other order the text would
    // be lost to retryLastMessage.
    this.refusedText = text;
    if (utils.isOnline()) options.onAuthRequired?.();
  }

  /**
   * The error lives in several places, the thread's storage among them, and all are cleared
   * together so that none brings it back.
   */
  @action dismissError() {
    const { stream, threadId } = this.thread;
    this.input.dismissError();
    this.refusedText = null;
    stream.session.preStreamError = null;
    stream.session.storage.clearPreStreamError(threadId);
  }

  /** Runs a stored message again. Where nothing was stored, sends what was refused, or else the box. */
  @action async retryLastMessage(): Promise<void> {
    // Everything the retry depends on is read before dismissError, which clears the error and the
    // refused text.
    const { input, runtime, thread } = this;
    const messageId = thread.stream.session.preStreamError?.userMessageId;
    const failedText = input.lastFailedContent;
    const { refusedText } = this;
    // The failed text may be nowhere else.
    if (!runtime.space.currentSpaceId) return;
    this.dismissError();
    // A stored message wins over a refused text, and that over the failed text of the box. If the
    // box has content by now, the empty prefill makes submitComposer send that content instead of
    // the failed text.
    if (messageId) await this.rerun(messageId);
    else if (refusedText !== null) await this.sendMessage(refusedText);
    else if (failedText !== null) await this.submitComposer(input.hasContent ? "" : failedText);
  }

  @action setModeFromPeer(mode: ThreadMode) {
    for (const input of [this.input, ...this.editInputs.values()]) input.setModeFromPeer(mode);
  }

  // ---- edits of sent messages

  get editInputs() {
    return this.edits.inputs;
  }

  get editAttachments() {
    return this.edits.attachments;
  }

  get editingMessageId(): string | null {
    return this.edits.messageId;
  }

  get editingMessageIndex(): number {
    return this.edits.index;
  }

  get isAnyEditing(): boolean {
    return this.edits.isAny;
  }

  get pendingEditChoice() {
    return this.resend.pending;
  }

  get editResendBusy(): boolean {
    return this.resend.isBusy;
  }

  get editResendPrompt() {
    return this.resend.prompt;
  }

  getEditInput(messageId: string): ComposerInput | undefined {
    return this.editInputs.get(messageId);
  }

  hasEditInput(messageId: string): boolean {
    return this.editInputs.has(messageId);
  }

  configForMessage(messageId: string): ChatConfig | null {
    return this.edits.configOf(messageId);
  }

  /**
   * The index is negative while nothing is edited. With message 3 being edited, 3 and 4 are faded
   * and 2 is not.
   */
  isMessageFadedOut(index: number): boolean {
    return this.editingMessageIndex >= 0 && index >= this.editingMessageIndex;
  }

  /**
   * Needs a stored user message, not sent by an agent, with text or files; files still waiting in
   * the send store count too. A faded message can be edited only if it already has an edit input.
   */
  canEdit({ message, index }: { message: ThreadMessage; index: number }): boolean {
    if (!message.id || message.role !== "user" || message.sender_agent_id) return false;
    const hasText = message.segments.some((segment) => segment.type === "text" && segment.content);
    const hasFiles = message.files?.length || this.runtime.send.pendingFilesFor(message.id).length;
    if (!hasText && !hasFiles) return false;
    return !this.isMessageFadedOut(index) || this.hasEditInput(message.id);
  }

  @action setEditingMessageId(messageId: string | null) {
    this.edits.messageId = messageId;
  }

  @action setEditCutoffMessageId(messageId: string | null) {
    this.editCutoffMessageId = messageId;
    this.thread.stream.applyEvent({ type: "edit_cutoff_set", messageId });
  }

  startEditMessage(messageId: string, text: string, files?: readonly ChatFileRef[]) {
    // If the edit was kept from before, its input is used again and the given text and files are
    // ignored.
    this.edits.open(messageId, (kept) => {
      const input = kept ?? this.inputOf(messageId, text, files);
      return { input, attachments: this.trackerOf(input) };
    });
  }

  /** The same, but the keyboard comes only when the user clicks into the text. */
  @action openToRead(...message: Parameters<ThreadComposer["startEditMessage"]>) {
    this.startEditMessage(...message);
    this.edits.readMessageId = message[0];
  }

  /** Gives up what was typed. */
  @action cancelEditMessage(messageId: string) {
    this.edits.cancel(messageId);
    // The cutoff stays while another edit is still current.
    if (!this.editingMessageId) this.setEditCutoffMessageId(null);
  }

  @action cancelAnyActiveMode() {
    // The ids are copied first, so the loop does not depend on the map staying unchanged while
    // edits are cancelled.
    for (const id of [...this.editInputs.keys()]) this.cancelEditMessage(id);
  }

  /** What was typed is there again when the message is next edited. */
  @action closeEdits() {
    this.edits.closeAll();
    this.setEditCutoffMessageId(null);
  }

  /** Sends an edit that changes something; any other just ends. */
  async finishEdit(messageId: string): Promise<void> {
    // An unchanged edit with an empty input is neither sent nor cancelled.
    if (this.edits.isChanged(messageId)) await this.requestEditSubmit(messageId);
    else if (this.getEditInput(messageId)?.hasContent) this.cancelEditMessage(messageId);
  }

  /** Sends a message as it was. What the user has begun to make of it becomes an edit of the new one. */
  async sendAgain(message: ThreadMessage): Promise<void> {
    // Closing keeps what was typed, where cancelling would drop it; moveKeptEdit later hands it to
    // the new message.
    if (this.isAnyEditing) this.closeEdits();
    const input = this.inputOf(message.id, plainTextOf(message), message.files);
    await this.requestEditSubmit(message.id, input);
  }

  /** The open edit of the message is sent, or what is given. */
  async requestEditSubmit(messageId: string, again?: ComposerInput): Promise<void> {
    // The closure holds on to the given input, so a submit that waits for the user's answer still
    // sends the same one.
    const submit = () => this.submitEditAndSend(messageId, again);
    const hasChanges = this.thread.operations.hasPendingChangesAfterMessage(messageId);
    if (!hasChanges && !this.edits.hasLaterQuestions(messageId)) return submit();
    this.resend.ask({ messageId, hasChanges, submit });
  }

  /** For an edit that the service has refused, since its thread had newer messages. */
  askAgain(messageId: string, submit: () => void) {
    const hasChanges = this.thread.operations.hasPendingChangesAfterMessage(messageId);
    this.resend.ask({ messageId, hasChanges, submit });
  }

  resolveEditResend(choice: EditResendChoice): Promise<void> {
    return this.resend.resolve(choice);
  }

  /**
   * Takes the open edit, or the input given by sendAgain. The latter is shown in no box, so its
   * errors go to the main input. A failed open edit becomes the current one again, but only if its
   * input is still the one that was sent; if it was cancelled or reopened meanwhile, nothing is
   * touched.
   */
  @action async submitEditAndSend(messageId: string, again?: ComposerInput): Promise<void> {
    const { operations, stream } = this.thread;
    const input = again ?? this.getEditInput(messageId);
    if (!input) return;
    // An active undo stops an edit even when it has finished loading, while the main input may
    // send then and ends the undo itself.
    if (operations.undo.isLoading || operations.undo.isActive) {
      const shown = again ? this.input : input;
      shown.setError(t`Finish the current file changes before sending your edit.`);
      return;
    }
    if (!this.runtime.space.currentSpaceId || !input.hasContent) return;
    stream.session.preStreamError = null;
    input.setError(null);
    input.setLastFailedContent(input.submitText.trim());
    this.edits.isLeaving = !again;
    // A rejection becomes false here, so isLeaving is reset below whether the turn starts or
    // fails.
    const isSent = await this.thread.startTurn({ source: input }).catch(() => false);
    this.edits.isLeaving = false;
    if (again) {
      if (isSent) return this.moveKeptEdit(messageId);
      this.setEditingMessageId(null);
      this.input.setError(t`Couldn't send your message. Try again.`);
    } else if (isSent) {
      this.edits.forget(messageId);
    } else if (this.getEditInput(messageId) === input) {
      // An edit that was turned away keeps its input just as one that has failed.
      this.setEditingMessageId(messageId);
      // Whoever has gone on to the next message stays there.
      if (this.input.hasContent) this.edits.readMessageId = messageId;
      input.setError(t`Couldn't send your edit. Try again.`);
    }
  }

  // ---- steps

  private mayBegin(): boolean {
    if (this.sendBlocked) return false;
    const { isLoading } = this.thread.operations.undo;
    if (isLoading) this.input.setError(t`Wait for the file changes to finish.`);
    return !isLoading;
  }

  /**
   * The error carries no userMessageId, so a retry falls through to the text. The constant false
   * lets callers return the result directly.
   */
  @action private refuse(code: "auth_required" | "no_space" | "offline", text: string): false {
    this.thread.stream.session.preStreamError = { code, message: "" };
    this.refusedText = null;
    this.input.setLastFailedContent(text);
    return false;
  }

  @action private async send(text: string, options: StartTurnOptions): Promise<boolean> {
    const { input, thread } = this;
    const { undo } = thread.operations;
    // Read before the turn starts, since the undo may change during the wait. It is finished only
    // after success, so a failed send leaves it active.
    const wasUndone = undo.isActive;
    this.refusedText = null;
    input.setError(null);
    thread.stream.session.preStreamError = null;
    // Set before the attempt and cleared only on success, so the text is also there when startTurn
    // answers false without throwing.
    input.setLastFailedContent(text);
    this.ensureInputModelSupported();
    try {
      if (!(await thread.startTurn(options))) return false;
    } catch (error) {
      console.warn("[composer] not sent:", error);
      input.setError(t`Couldn't send your message. Try again.`);
      input.setLastFailedContent(text);
      return false;
    }
    if (wasUndone) undo.finish();
    input.setLastFailedContent(null);
    return true;
  }

  /**
   * The stored message runs with the model now selected in the main input, not with the one it was
   * first sent with.
   */
  private rerun(messageId: string): Promise<void> {
    const { modelPreferences, send } = this.runtime;
    const modelId = this.supportedModelId(this.input.selectedModelId);
    return send.retry(messageId, {
      modelId,
      effort: modelPreferences.effortFor(modelId) ?? undefined,
      costTier: modelPreferences.costTierFor(modelId) ?? undefined,
    });
  }

  private trackerOf(input: ComposerInput): AttachmentTracker {
    // The thread id is passed as a function, so the tracker can read the current one at the time
    // of use.
    return new AttachmentTracker(this.runtime, input, () => this.thread.threadId);
  }

  /** An input with a sent message as it is. */
  private inputOf(
    messageId: string,
    text: string,
    files: readonly ChatFileRef[] = [],
  ): ComposerInput {
    const input = new ComposerInput();
    input.setup({
      editTargetMessageId: messageId,
      text,
      serializedText: text,
      files: [...this.attachments.rehydrate(files), ...this.unsentFilesOf(messageId, files)],
      selectedModelId: modelIdOfConfig(this.configForMessage(messageId)) ?? this.input.modelId,
      ...this.edits.modeOf(messageId),
    });
    return input;
  }

  /** The files of a message whose uploads have not ended, which its row does not name. */
  private unsentFilesOf(messageId: string, named: readonly ChatFileRef[]): ComposerAttachment[] {
    // A pending file that the row already names is left out, or it would appear twice. With "a"
    // named, a pending file uploaded to "a" is dropped and one without an upload result stays.
    return this.runtime.send
      .pendingFilesFor(messageId)
      .filter((file) => !named.some(({ path }) => path === file.uploadResult?.path))
      .map(({ id, name, mimeType, fileType, width, height, localUrl: uri }) => {
        return { id, name, mimeType, fileType, width, height, uri, status: "ready", progress: 100 };
      });
  }

  /** To the message that has taken the place of this one. */
  private moveKeptEdit(messageId: string) {
    const sent = [...this.runtime.send.pendingSends.values()];
    // A message may have been sent again more than once, so the latest matching entry is taken.
    const newId = sent.findLast(({ edit }) => edit?.cut.id === messageId)?.messageId;
    // The stored draft moves only if the kept edit did.
    if (!newId || !this.edits.moveKept(messageId, newId)) return;
    new ThreadDrafts(this.runtime).moveEdit(this.thread.threadId, messageId, newId);
  }
}
