import { t } from "@lingui/core/macro";
import { action, compareStructural, computed, observable, observableRef, runInAction } from "mobx";
import type { NewerText } from "../../../types/changes.ts";
import type { ChatConfig, ChatFileRef, ThreadMode } from "../../../types/chat.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { plainTextOf, type ThreadMessage } from "../thread/records/messages.ts";
import { modelIdOfConfig } from "../thread/send/chat-config.ts";
import { ThreadDrafts } from "../thread/tab/thread-drafts.ts";
import { normalizeThreadMode } from "../thread/thread-mode.ts";
import { AttachmentTracker } from "./attachment-tracker.ts";
import { type ComposerAttachment, type ComposerFields, ComposerInput } from "./composer-input.ts";
import type { ComposerThread } from "./composer-thread.ts";

export type EditResendChoice = "cancel" | "keep" | "revert";

interface PendingEditChoice {
  messageId: string;
  hasChanges: boolean;
  /** The message as it was, for one that is sent again. Without it, its open edit is sent. */
  again?: ComposerInput;
  /** Sends an edit that was refused and is in no input any more. */
  submit?(): void;
  /** What others have written since, which goes only when the user says so again. */
  newerText?: NewerText;
}

/** The half of a thread's composer that edits sent messages, one at a time, in an input of its own. */
export class EditingComposer {
  /** The main input. */
  readonly input = new ComposerInput();
  readonly editInputs = observable.map<string, ComposerInput>({}, { deep: false });
  readonly editAttachments = new Map<string, AttachmentTracker>();
  /** Changed texts whose edit was closed, and neither sent nor given up. */
  private readonly keptEdits = new Map<string, ComposerInput>();
  @observable accessor editingMessageId: string | null = null;
  /** The edit that was only opened to read a long message, and leaves the keyboard where it is. */
  @observable accessor readMessageId: string | null = null;
  @observable accessor editCutoffMessageId: string | null = null;
  /** The edit that waits for the user to say what becomes of later questions, and of changes to files. */
  @observableRef accessor pendingEditChoice: PendingEditChoice | null = null;
  @observable accessor editResendBusy = false;

  constructor(
    protected readonly thread: ComposerThread,
    protected readonly runtime: AppRuntime,
  ) {}

  get isAnyEditing(): boolean {
    return this.editInputs.size > 0;
  }

  /** What was only opened to read, and still says the same, holds up no other message. */
  get hasTypedEdit(): boolean {
    return this.isAnyEditing && (!this.readMessageId || this.isEditChanged(this.readMessageId));
  }

  /** Among the visible messages; -1 when none is edited. */
  @computed get editingMessageIndex(): number {
    const edited = this.editingMessageId;
    return edited ? this.thread.view.visibleMessages.findLastIndex(({ id }) => id === edited) : -1;
  }

  @computed get editResendPrompt() {
    if (!this.pendingEditChoice) return null;
    const { hasChanges, newerText } = this.pendingEditChoice;
    const description = hasChanges
      ? t`Submitting from previous message will revert file changes to before this message and clear the messages after this one.`
      : t`Submitting from previous message will clear the messages after this one.`;
    return {
      title: t`Submit from previous message?`,
      description: newerText
        ? this.runtime.changes.newerTextWarning("undo", newerText)
        : description,
      hasChanges,
      cancelLabel: t`Cancel`,
      submitLabel: t`Submit`,
      keepLabel: t`Don't revert`,
      revertLabel: newerText ? t`Revert anyway` : t`Revert`,
      discardsOthers: newerText !== undefined,
      busy: this.editResendBusy,
    };
  }

  getEditInput(messageId: string): ComposerInput | undefined {
    return this.editInputs.get(messageId);
  }

  hasEditInput(messageId: string): boolean {
    return this.editInputs.has(messageId);
  }

  hasKeptEdit(messageId: string): boolean {
    return this.keptEdits.has(messageId);
  }

  /** Has the next edit of a message begin with this, or without it with the message as it is. */
  keepEdit(messageId: string, fields?: ComposerFields) {
    if (!fields) return void this.keptEdits.delete(messageId);
    const input = new ComposerInput();
    input.setup({ ...fields, editTargetMessageId: messageId });
    this.keptEdits.set(messageId, input);
  }

  /** One whose message is not loaded counts as changed. */
  isEditChanged(messageId: string): boolean {
    const input = this.getEditInput(messageId);
    const message = this.thread.view.messages.findLast(({ id }) => id === messageId);
    if (!input || !message) return Boolean(input?.hasContent);
    const { files = [], send_status } = message;
    const names = files.map(({ path, fileName }) => fileName ?? path.split("/").at(-1));
    const isSame =
      input.submitText.trim() === plainTextOf(message).trim() &&
      compareStructural(
        names,
        input.pendingFiles.map(({ name }) => name),
      ) &&
      input.modelId === (modelIdOfConfig(this.configForMessage(messageId)) ?? input.modelId);
    return input.hasContent && (!isSame || send_status === "failed");
  }

  isMessageFadedOut(index: number): boolean {
    return this.editingMessageIndex >= 0 && index >= this.editingMessageIndex;
  }

  canEdit({ message, index }: { message: ThreadMessage; index: number }): boolean {
    if (!message.id || message.role !== "user" || message.sender_agent_id) return false;
    const hasText = message.segments.some((segment) => segment.type === "text" && segment.content);
    const hasFiles = message.files?.length || this.runtime.send.pendingFilesFor(message.id).length;
    if (!hasText && !hasFiles) return false;
    return !this.isMessageFadedOut(index) || this.hasEditInput(message.id);
  }

  configForMessage(messageId: string): ChatConfig | null {
    const { threadRow, view } = this.thread;
    const message = view.messages.findLast(({ id }) => id === messageId);
    if (!message) return null;
    return (
      message.config ?? {
        prompt: "",
        modelId: message.model_id || threadRow?.model_id || this.input.modelId,
        mode: normalizeThreadMode(threadRow?.mode ?? this.input.mode),
        files: message.files ?? [],
      }
    );
  }

  @action setEditingMessageId(messageId: string | null) {
    this.editingMessageId = messageId;
  }

  @action setEditCutoffMessageId(messageId: string | null) {
    this.editCutoffMessageId = messageId;
    this.thread.stream.applyEvent({ type: "edit_cutoff_set", messageId });
  }

  @action setModeFromPeer(mode: ThreadMode) {
    for (const input of [this.input, ...this.editInputs.values()]) input.setModeFromPeer(mode);
  }

  @action startEditMessage(messageId: string, text: string, files: readonly ChatFileRef[] = []) {
    for (const id of [...this.editInputs.keys()]) if (id !== messageId) this.closeEdit(id);
    this.editingMessageId = messageId;
    this.readMessageId = null;
    if (this.hasEditInput(messageId)) return;

    const kept = this.keptEdits.get(messageId);
    const input = kept ?? new ComposerInput();
    const tracker = new AttachmentTracker(this.runtime, input, () => this.thread.threadId);
    if (kept) {
      input.applyOverrides(this.modeOf(messageId));
      this.keptEdits.delete(messageId);
    } else {
      this.fill(input, tracker, messageId, text, files);
    }
    this.editInputs.set(messageId, input);
    this.editAttachments.set(messageId, tracker);
    tracker.start();
  }

  /** The same, but the keyboard comes only when the user clicks into the text. */
  @action openToRead(...message: Parameters<EditingComposer["startEditMessage"]>) {
    this.startEditMessage(...message);
    this.readMessageId = message[0];
  }

  /** Gives up what was typed. */
  @action cancelEditMessage(messageId: string) {
    this.forgetEdit(messageId);
    if (this.editingMessageId === messageId) {
      this.editingMessageId = [...this.editInputs.keys()][0] ?? null;
    }
    if (!this.editingMessageId) this.setEditCutoffMessageId(null);
  }

  @action cancelAnyActiveMode() {
    for (const id of [...this.editInputs.keys()]) this.cancelEditMessage(id);
  }

  /** What was typed is there again when the message is next edited. */
  @action closeEdits() {
    for (const id of [...this.editInputs.keys()]) this.closeEdit(id);
    this.editingMessageId = null;
    this.setEditCutoffMessageId(null);
  }

  /** Sends an edit that changes something; any other just ends. */
  async finishEdit(messageId: string): Promise<void> {
    if (this.isEditChanged(messageId)) await this.requestEditSubmit(messageId);
    else if (this.getEditInput(messageId)?.hasContent) this.cancelEditMessage(messageId);
  }

  /** Sends a message as it was. What the user has begun to make of it becomes an edit of the new one. */
  @action async sendAgain(message: ThreadMessage): Promise<void> {
    const { id } = message;
    if (this.isAnyEditing) this.closeEdits();
    const input = new ComposerInput();
    const tracker = new AttachmentTracker(this.runtime, input, () => this.thread.threadId);
    this.fill(input, tracker, id, plainTextOf(message), message.files);
    await this.requestEditSubmit(id, input);
  }

  @action async requestEditSubmit(messageId: string, again?: ComposerInput): Promise<void> {
    const hasChanges = this.thread.operations.hasPendingChangesAfterMessage(messageId);
    if (hasChanges || this.hasLaterQuestions(messageId)) {
      this.pendingEditChoice = { messageId, hasChanges, again };
    } else {
      await this.submitEditAndSend(messageId, again);
    }
  }

  /** For an edit that the service has refused, since its thread had newer messages. */
  @action askAgain(messageId: string, submit: () => void) {
    const hasChanges = this.thread.operations.hasPendingChangesAfterMessage(messageId);
    this.pendingEditChoice = { messageId, hasChanges, submit };
  }

  /** When the files cannot be reverted, the question stays; when others have written since, it says so. */
  async resolveEditResend(choice: EditResendChoice): Promise<void> {
    const pending = this.pendingEditChoice;
    if (!pending || this.editResendBusy) return;
    const { messageId } = pending;
    if (choice === "revert" && !(await this.revert(pending))) return;
    runInAction(() => {
      this.pendingEditChoice = null;
    });
    if (choice === "cancel") return;
    if (pending.submit) pending.submit();
    else await this.submitEditAndSend(messageId, pending.again);
  }

  @action async submitEditAndSend(messageId: string, again?: ComposerInput): Promise<void> {
    const { operations, stream } = this.thread;
    const input = again ?? this.getEditInput(messageId);
    if (!input) return;
    if (operations.undo.isLoading || operations.undo.isActive) {
      const shown = again ? this.input : input;
      shown.setError(t`Finish the current file changes before sending your edit.`);
      return;
    }
    if (!this.runtime.space.currentSpaceId || !input.hasContent) return;
    stream.session.preStreamError = null;
    input.setError(null);
    input.setLastFailedContent(input.submitText.trim());
    const isSent = await this.thread.startTurn({ source: input }).catch(() => false);
    if (again) {
      if (isSent) return this.moveKeptEdit(messageId);
      this.setEditingMessageId(null);
      this.input.setError(t`Couldn't send your message. Try again.`);
    } else if (isSent) {
      this.forgetEdit(messageId);
    } else if (this.getEditInput(messageId) === input) {
      // An edit that was turned away keeps its input just as one that has failed.
      this.setEditingMessageId(messageId);
      input.setError(t`Couldn't send your edit. Try again.`);
    }
  }

  private modeOf(messageId: string): ComposerFields {
    const config = this.configForMessage(messageId);
    return {
      mode: config?.mode ?? this.input.mode,
      modeExplicit: Boolean(config?.mode) || this.input.modeExplicit,
    };
  }

  /** With a message as it is. */
  private fill(
    input: ComposerInput,
    tracker: AttachmentTracker,
    messageId: string,
    text: string,
    files: readonly ChatFileRef[] = [],
  ) {
    input.setup({
      editTargetMessageId: messageId,
      text,
      serializedText: text,
      files: [...tracker.rehydrate(files), ...this.unsentFilesOf(messageId, files)],
      selectedModelId: modelIdOfConfig(this.configForMessage(messageId)) ?? this.input.modelId,
      ...this.modeOf(messageId),
    });
  }

  /** To the message that has taken the place of this one. */
  @action private moveKeptEdit(messageId: string) {
    const kept = this.keptEdits.get(messageId);
    const sent = [...this.runtime.send.pendingSends.values()];
    const newId = sent.findLast(({ edit }) => edit?.cut.id === messageId)?.messageId;
    if (!kept || !newId) return;
    kept.editTargetMessageId = newId;
    this.keptEdits.delete(messageId);
    this.keptEdits.set(newId, kept);
    new ThreadDrafts(this.runtime).moveEdit(this.thread.threadId, messageId, newId);
  }

  /** The files of a message whose uploads have not ended, which its row does not name. */
  private unsentFilesOf(messageId: string, named: readonly ChatFileRef[]): ComposerAttachment[] {
    return this.runtime.send
      .pendingFilesFor(messageId)
      .filter((file) => !named.some(({ path }) => path === file.uploadResult?.path))
      .map(({ id, name, mimeType, fileType, width, height, localUrl: uri }) => {
        return { id, name, mimeType, fileType, width, height, uri, status: "ready", progress: 100 };
      });
  }

  @action private async revert(pending: PendingEditChoice): Promise<boolean> {
    const force = pending.newerText !== undefined;
    this.editResendBusy = true;
    try {
      const newerText = await this.thread.operations.revertMessage(pending.messageId, { force });
      if (!newerText) return true;
      runInAction(() => {
        if (this.pendingEditChoice === pending) this.pendingEditChoice = { ...pending, newerText };
      });
      return false;
    } catch {
      return false;
    } finally {
      runInAction(() => {
        this.editResendBusy = false;
      });
    }
  }

  /** A message that is not loaded may have any number of them. */
  private hasLaterQuestions(messageId: string): boolean {
    const { visibleMessages } = this.thread.view;
    const index = visibleMessages.findLastIndex(({ id }) => id === messageId);
    return index < 0 || visibleMessages.slice(index + 1).some(({ role }) => role === "user");
  }

  @action private closeEdit(messageId: string) {
    const input = this.getEditInput(messageId);
    if (input && this.isEditChanged(messageId)) this.keptEdits.set(messageId, input);
    this.forgetEdit(messageId);
  }

  @action private forgetEdit(messageId: string) {
    this.editAttachments.get(messageId)?.stop();
    this.editAttachments.delete(messageId);
    this.editInputs.delete(messageId);
    if (this.pendingEditChoice?.messageId === messageId) this.pendingEditChoice = null;
  }
}
