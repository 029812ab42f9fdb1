import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, runInAction } from "mobx";
import type { ChatConfig, ChatFileRef, ThreadMode } from "../../types/chat.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { ThreadMessage } from "../thread/records/messages.ts";
import { modelIdOfConfig } from "../thread/send/chat-config.ts";
import { normalizeThreadMode } from "../thread/thread-mode.ts";
import { AttachmentTracker } from "./attachment-tracker.ts";
import { type ComposerAttachment, ComposerInput } from "./composer-input.ts";
import type { ComposerThread } from "./composer-thread.ts";

export type EditResendChoice = "cancel" | "keep" | "revert";

/** The half of a thread's composer that edits sent messages, one at a time, in an input of its own. */
export class EditingComposer {
  /** The main input. */
  readonly input = new ComposerInput();
  readonly editInputs = observable.map<string, ComposerInput>({}, { deep: false });
  readonly editAttachments = new Map<string, AttachmentTracker>();
  @observable accessor editingMessageId: string | null = null;
  @observable accessor editCutoffMessageId: string | null = null;
  /** The edit that waits for the user to say what becomes of later changes to files. */
  @observableRef accessor pendingEditChoice: { messageId: string } | null = null;
  @observable accessor editResendBusy = false;

  constructor(
    protected readonly thread: ComposerThread,
    protected readonly runtime: AppRuntime,
  ) {}

  get isAnyEditing(): boolean {
    return this.editInputs.size > 0;
  }

  /** Among the visible messages; -1 when none is edited. */
  @computed get editingMessageIndex(): number {
    const edited = this.editingMessageId;
    return edited ? this.thread.view.visibleMessages.findLastIndex(({ id }) => id === edited) : -1;
  }

  @computed get editResendPrompt() {
    if (!this.pendingEditChoice) return null;
    void this.runtime.locale.currentLocale;
    return {
      title: t`Submit from previous message?`,
      description: t`Submitting from previous message will revert file changes to before this message and clear the messages after this one.`,
      cancelLabel: t`Cancel`,
      keepLabel: t`Don't revert`,
      revertLabel: t`Revert`,
      busy: this.editResendBusy,
    };
  }

  getEditInput(messageId: string): ComposerInput | undefined {
    return this.editInputs.get(messageId);
  }

  hasEditInput(messageId: string): boolean {
    return this.editInputs.has(messageId);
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
    for (const id of [...this.editInputs.keys()]) if (id !== messageId) this.forgetEdit(id);
    this.editingMessageId = messageId;
    if (this.hasEditInput(messageId)) return;

    const input = new ComposerInput();
    const tracker = new AttachmentTracker(this.runtime, input, () => this.thread.threadId);
    const config = this.configForMessage(messageId);
    input.setup({
      editTargetMessageId: messageId,
      text,
      serializedText: text,
      files: [...tracker.rehydrate(files), ...this.unsentFilesOf(messageId, files)],
      selectedModelId: modelIdOfConfig(config) ?? this.input.modelId,
      mode: config?.mode ?? this.input.mode,
      modeExplicit: Boolean(config?.mode) || this.input.modeExplicit,
    });
    this.editInputs.set(messageId, input);
    this.editAttachments.set(messageId, tracker);
    tracker.start();
  }

  @action cancelEditMessage(messageId: string) {
    this.forgetEdit(messageId);
    if (this.editingMessageId === messageId) {
      this.editingMessageId = [...this.editInputs.keys()][0] ?? null;
    }
    if (!this.editingMessageId) this.setEditCutoffMessageId(null);
  }

  @action cancelAllEdits() {
    for (const id of [...this.editInputs.keys()]) this.forgetEdit(id);
    this.editingMessageId = null;
    this.setEditCutoffMessageId(null);
  }

  cancelAnyActiveMode() {
    if (this.isAnyEditing) this.cancelAllEdits();
  }

  @action async requestEditSubmit(messageId: string): Promise<void> {
    if (this.thread.operations.hasPendingChangesAfterMessage(messageId)) {
      this.pendingEditChoice = { messageId };
    } else {
      await this.submitEditAndSend(messageId);
    }
  }

  /** When the files cannot be reverted, the question stays. */
  async resolveEditResend(choice: EditResendChoice): Promise<void> {
    const messageId = this.pendingEditChoice?.messageId;
    if (!messageId || this.editResendBusy) return;
    if (choice === "revert" && !(await this.revert(messageId))) return;
    runInAction(() => {
      this.pendingEditChoice = null;
    });
    if (choice !== "cancel") await this.submitEditAndSend(messageId);
  }

  @action async submitEditAndSend(messageId: string): Promise<void> {
    const { operations, stream } = this.thread;
    const input = this.getEditInput(messageId);
    if (!input) return;
    if (operations.undo.isLoading || operations.undo.isActive) {
      input.setError(t`Finish the current file changes before sending your edit.`);
      return;
    }
    if (!this.runtime.space.currentSpaceId || !input.hasContent) return;
    stream.session.preStreamError = null;
    input.setError(null);
    input.setLastFailedContent(input.submitText.trim());
    // An edit that was turned away keeps its input just as one that has failed.
    if (await this.thread.startTurn({ source: input }).catch(() => false)) {
      this.forgetEdit(messageId);
    } else if (this.getEditInput(messageId) === input) {
      this.setEditingMessageId(messageId);
      input.setError(t`Couldn't send your edit. Try again.`);
    }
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

  @action private async revert(messageId: string): Promise<boolean> {
    this.editResendBusy = true;
    try {
      await this.thread.operations.revertMessage(messageId);
      return true;
    } catch {
      return false;
    } finally {
      runInAction(() => {
        this.editResendBusy = false;
      });
    }
  }

  @action private forgetEdit(messageId: string) {
    this.editAttachments.get(messageId)?.stop();
    this.editAttachments.delete(messageId);
    this.editInputs.delete(messageId);
    if (this.pendingEditChoice?.messageId === messageId) this.pendingEditChoice = null;
  }
}
